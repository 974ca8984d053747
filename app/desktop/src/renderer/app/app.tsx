import type { AuthSession } from '@quillmere/domain/cloud-records'
import { onCleanup, onMount, Show } from 'solid-js'
import { getApiRuntimeConfig } from '../cloud/client.ts'
import { logRendererEvent } from '../lib/log.ts'
import { createRendererPerformanceDiagnostics } from '../lib/performance.ts'
import { cancelRendererTasks } from '../lib/scheduler.ts'
import { AuthScreen } from '../sign-in/auth-screen.tsx'
import { createAccountMenu } from './account-menu.ts'
import { Dialogs } from './dialogs.tsx'
import { Frame, toggleWindowMaximize } from './frame.tsx'
import { createPage } from './page.ts'
import { createSignOut } from './signed-in-user.ts'
import { createUpdates } from './updates.ts'
import { createWork } from './work.ts'

/** The root of the page. It lives as long as the page; signing in and out happens inside it. */
export function App(props: { session: AuthSession | null }) {
  const page = createPage(props.session)
  const { session } = page
  const work = createWork(page)
  const { handleLogout } = createSignOut(page, work)
  const account = createAccountMenu(page, createUpdates(), handleLogout)

  onMount(() => {
    const diagnostics = createRendererPerformanceDiagnostics(logRendererEvent)
    // For the stage badge; every request asks again if this fails.
    getApiRuntimeConfig().catch(() => {})
    void page.models.refreshCustomModels()
    onCleanup(() => {
      diagnostics.stop()
      cancelRendererTasks()
      page.layout.cleanup()
      page.agent.save()
    })
  })

  return (
    <Show
      when={session.authSession()}
      fallback={
        <AuthScreen
          showStageBadge={page.isStage()}
          onAuthenticated={session.setAuthSession}
          onToggleWindowMaximize={toggleWindowMaximize}
        />
      }
    >
      {(signedIn) => (
        <>
          <Frame page={page} work={work} session={signedIn()} account={account(signedIn())} />
          <Dialogs page={page} work={work} session={signedIn()} />
        </>
      )}
    </Show>
  )
}
