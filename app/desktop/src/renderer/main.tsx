// Import the base styles first. The styles of the components come after them and can override them.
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

/** The page for signed-in users, which is most of the code. Loaded separately, so that the sign-in screen appears
 * sooner. */
const App = lazy(async () => ({ default: (await import('./app/app.tsx')).App }))

/** Returns an error handler for reading stored data. It logs the error and returns `null`, because unreadable data
 * must not keep the user out: the page then shows the sign-in screen, or uses the system's language. */
const failed = (event: string) => (error: unknown) => {
  logRendererEvent('error', 'app', event, { message: messageOf(error) })
  return null
}

/** Renders the page. A function, not top-level `await`: the rest of the page imports code from this module, and would
 * wait for it forever. */
async function start(root: HTMLElement): Promise<void> {
  // Read the cloud's address and environment early: the page shows a "Stage" badge while it is connected to the test
  // environment. If this fails, the next request to the cloud tries again.
  getApiRuntimeConfig().catch(() => {})
  // Wait for the session, the language and the running jobs before rendering. Otherwise the sign-in screen or the wrong
  // language could appear briefly, and a prompt could go to an agent while a Git operation is changing its worktree.
  const [stored] = await Promise.all([
    readStoredAuthSession().catch(failed('session_read_failed')),
    loadLanguagePreference().catch(failed('language_read_failed')),
    followJobs().catch(failed('work_read_failed')),
  ])
  const [session, setSession] = createSignal(stored)
  let signedOutEmail: string | undefined
  if (stored) await App.preload()
  else {
    // Load the rest of the page a little later. Loading it at once would delay the first letters that the user types.
    scheduleRendererTask({ key: 'app', task: App.preload, delayMs: 500, runWhen: 'idle' })
    // The stored sign-in session may become readable only now, after the user has unlocked the system's key store.
    // Ignore it if the user has signed in meanwhile.
    readLateAuthSession().then((late) => setSession((now) => now ?? late), failed('session_read_failed'))
  }
  render(
    () => (
      <Show
        when={session()}
        keyed
        fallback={<AuthScreen signedOutEmail={signedOutEmail} onAuthenticated={setSession} />}
      >
        {(first) => (
          <App
            session={first}
            onSignOut={(email) => {
              // The end of a session can be reported late. Ignore it if the next user has signed in already.
              if (session() !== first) return
              signedOutEmail = email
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
