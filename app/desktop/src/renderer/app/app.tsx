import type { AuthSession } from '@quillmere/domain/cloud-records'
import { onCleanup, onMount, Show } from 'solid-js'
import { logRendererEvent } from '../lib/log.ts'
import { createRendererPerformanceDiagnostics } from '../lib/performance.ts'
import { cancelRendererTasks } from '../lib/scheduler.ts'
import { AuthScreen } from '../sign-in/auth-screen.tsx'
import { createAccountMenu } from './account-menu.ts'
import { Dialogs } from './dialogs.tsx'
import { Frame } from './frame.tsx'
import { createPage } from './page.ts'
import { createSignOut } from './signed-in-user.ts'
import { createUpdates } from './updates.ts'
import { createWork } from './work.ts'

/** All that a user works with. It lives as long as the page: signing out and in again happens inside it. */
export function App(props: { session: AuthSession }) {
  const page = createPage(props.session)
  const { session } = page
  const work = createWork(page)
  const { handleLogout } = createSignOut(page, work)
  const account = createAccountMenu(page, createUpdates(), handleLogout)

  onMount(() => {
    const diagnostics = createRendererPerformanceDiagnostics(logRendererEvent)
    void page.models.refreshCustomModels()
    onCleanup(() => {
      diagnostics.stop()
      cancelRendererTasks()
      page.layout.cleanup()
      page.agent.save()
    })
  })

  return (
    <Show when={session.authSession()} fallback={<AuthScreen onAuthenticated={session.setAuthSession} />}>
      {(signedIn) => (
        <>
          <Frame page={page} work={work} session={signedIn()} account={account(signedIn())} />
          <Dialogs page={page} work={work} session={signedIn()} />
        </>
      )}
    </Show>
  )
}
