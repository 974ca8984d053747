// First, so that every component's own rules come after it.
import './ui/base.css'
import { render } from 'solid-js/web'
import { App } from './app/app.tsx'
import { readStoredAuthSession } from './cloud/account.ts'
import { logRendererEvent, messageOf } from './lib/log.ts'
import { followWork } from './lib/work.ts'
import { loadLanguagePreference } from './text/t.ts'

const root = document.getElementById('root')
if (!root) throw new Error('Missing root element')

/** What cannot be read must not keep the user out: the sign-in screen in the system's language will do. */
const failed = (event: string) => (error: unknown) => {
  logRendererEvent('error', 'app', event, { message: messageOf(error) })
  return null
}

// All are known before anything shows: neither the sign-in screen nor the wrong language may flash up, and no prompt
// may go to an agent where somebody is at work.
const [session] = await Promise.all([
  readStoredAuthSession().catch(failed('session_read_failed')),
  loadLanguagePreference().catch(failed('language_read_failed')),
  followWork().catch(failed('work_read_failed')),
])
render(() => <App session={session} />, root)
