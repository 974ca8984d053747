// Imported first, so that the rules of all components come after it.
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

/** Most of the page. Loaded separately, so that the sign-in screen does not have to wait for it. */
const App = lazy(async () => ({ default: (await import('./app/app.tsx')).App }))

/** Logs an error and continues, because unreadable data must not keep the user out. The page then shows the sign-in
 * screen, or uses the system's language. */
const failed = (event: string) => (error: unknown) => {
  logRendererEvent('error', 'app', event, { message: messageOf(error) })
  return null
}

/** Not a top-level `await`: the rest of the page imports from this module, which must have finished by then. */
async function start(root: HTMLElement): Promise<void> {
  // For the stage badge. If this fails, the next request tries again.
  getApiRuntimeConfig().catch(() => {})
  // Wait for all of these before rendering. Otherwise the sign-in screen or the wrong language could appear briefly,
  // and a prompt could go to an agent while another job is running in its worktree.
  const [stored] = await Promise.all([
    readStoredAuthSession().catch(failed('session_read_failed')),
    loadLanguagePreference().catch(failed('language_read_failed')),
    followJobs().catch(failed('work_read_failed')),
  ])
  const [session, setSession] = createSignal(stored)
  let sentAway: string | undefined
  if (stored) await App.preload()
  else {
    // Load the page later: loading at once would delay the first letters that the user types.
    scheduleRendererTask({ key: 'app', task: App.preload, delayMs: 500, runWhen: 'idle' })
    // A user who has signed in meanwhile stays signed in.
    readLateAuthSession().then((late) => setSession((now) => now ?? late), failed('session_read_failed'))
  }
  render(
    () => (
      <Show when={session()} keyed fallback={<AuthScreen sentAway={sentAway} onAuthenticated={setSession} />}>
        {(first) => (
          <App
            session={first}
            onSignOut={(email) => {
              // The next user may have signed in before the end of the last session is reported.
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
