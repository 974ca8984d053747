// First, so that every component's own rules come after it.
import './ui/base.css'
import { createSignal, lazy, Show } from 'solid-js'
import { render } from 'solid-js/web'
import { readLateAuthSession, readStoredAuthSession } from './cloud/account.ts'
import { getApiRuntimeConfig } from './cloud/client.ts'
import { followJobs } from './lib/jobs.ts'
import { logRendererEvent, messageOf } from './lib/log.ts'
import { scheduleRendererTask } from './lib/scheduler.ts'
import { AuthScreen } from './sign-in/auth-screen.tsx'
import { loadLanguagePreference } from './text/t.ts'
import { countDoubleClicksOnce } from './ui/one-press.ts'

/** Most of the page. Who has to sign in first does not wait for it. */
const App = lazy(async () => ({ default: (await import('./app/app.tsx')).App }))

/** What cannot be read must not keep the user out: the sign-in screen in the system's language will do. */
const failed = (event: string) => (error: unknown) => {
  logRendererEvent('error', 'app', event, { message: messageOf(error) })
  return null
}

/** No top-level `await`: the rest of the page imports from this script, which must have ended by then. */
async function start(root: HTMLElement): Promise<void> {
  // For the stage badge; every request asks again if this fails.
  getApiRuntimeConfig().catch(() => {})
  // All are known before anything shows: neither the sign-in screen nor the wrong language may flash up, and no prompt
  // may go to an agent where somebody is at work.
  const [stored] = await Promise.all([
    readStoredAuthSession().catch(failed('session_read_failed')),
    loadLanguagePreference().catch(failed('language_read_failed')),
    followJobs().catch(failed('work_read_failed')),
  ])
  const [session, setSession] = createSignal(stored)
  let sentAway: string | undefined
  if (stored) await App.preload()
  else {
    // Not at once: it would hold up the first letters that somebody types.
    scheduleRendererTask({ key: 'app', task: App.preload, delayMs: 500, runWhen: 'idle' })
    // Whoever has signed in meanwhile stays.
    readLateAuthSession().then((late) => setSession((now) => now ?? late), failed('session_read_failed'))
  }
  render(
    () => (
      <Show when={session()} keyed fallback={<AuthScreen sentAway={sentAway} onAuthenticated={setSession} />}>
        {(first) => (
          <App
            session={first}
            onSignOut={(email) => {
              // The next user may be here before the end of the last session is known.
              if (session() !== first) return
              sentAway = email
              setSession(null)
            }}
          />
        )}
      </Show>
    ),
    root,
  )
}

const root = document.getElementById('root')
if (!root) throw new Error('Missing root element')
countDoubleClicksOnce()
void start(root)
