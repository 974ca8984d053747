import type { AuthSession } from '@quillmere/domain/cloud-records'
import type { UpdateState } from '@quillmere/domain/shell-records'
import { createSignal, onCleanup, onMount, Show } from 'solid-js'
import { clearStoredAuthSession, getCurrentUser, logout } from '../cloud/account.ts'
import { apiEnvironment, getApiRuntimeConfig, isAuthApiError } from '../cloud/client.ts'
import { getBridge } from '../lib/bridge.ts'
import { createQuestions } from '../lib/latest.ts'
import { logRendererEvent, messageOf } from '../lib/log.ts'
import { createRendererPerformanceDiagnostics } from '../lib/performance.ts'
import { cancelRendererTasks } from '../lib/scheduler.ts'
import { ProjectColumn } from '../projects/project-column.tsx'
import { AboutDialog } from '../shell/about-dialog.tsx'
import { Column } from '../shell/column.tsx'
import type { AccountProps } from '../shell/panel-footer.tsx'
import { createPanelLayout } from '../shell/panel-layout.ts'
import { AppTitlebar } from '../shell/title-bar.tsx'
import { AuthScreen } from '../sign-in/auth-screen.tsx'
import './app.css'

const FIRST_UPDATE_CHECK_MS = 1200

/** The root of the page. It lives as long as the page; signing in and out happens inside it. */
export function App(props: { session: AuthSession | null }) {
  const bridge = getBridge()
  const [authSession, setAuthSession] = createSignal(props.session)
  const [appUpdateState, setAppUpdateState] = createSignal<UpdateState>()
  const [profileMenuOpen, setProfileMenuOpen] = createSignal(false)
  const [aboutOpen, setAboutOpen] = createSignal(false)
  const showStageBadge = () => apiEnvironment() === 'stage'
  const layout = createPanelLayout()
  const askAsUser = createQuestions(() => authSession()?.session.token)

  onMount(() => {
    const diagnostics = createRendererPerformanceDiagnostics(logRendererEvent)
    const stopUpdates = bridge?.updates.onState(setAppUpdateState)
    const updateCheck = setTimeout(checkUpdate, FIRST_UPDATE_CHECK_MS)
    // For the stage badge; every request asks again if this fails.
    getApiRuntimeConfig().catch(() => {})
    void follow(bridge?.updates.getState())
    void refreshStoredUser()
    onCleanup(() => {
      clearTimeout(updateCheck)
      stopUpdates?.()
      diagnostics.stop()
      cancelRendererTasks()
      layout.cleanup()
    })
  })

  /** A failure leaves the state that was shown before. */
  async function follow(answer: Promise<UpdateState> | undefined): Promise<void> {
    const state = await answer?.catch(() => undefined)
    if (state) setAppUpdateState(state)
  }
  const checkUpdate = () => follow(bridge?.updates.check())

  /** Only a refusal by the service ends the session; a server error or a missing network does not. */
  async function refreshStoredUser(): Promise<void> {
    const session = authSession()
    if (!session) return
    const stillCounts = askAsUser()
    const { token } = session.session
    try {
      const { user } = await getCurrentUser(token)
      if (stillCounts()) setAuthSession((current) => current && { ...current, user })
    } catch (error) {
      if (!stillCounts()) return
      if (isAuthApiError(error)) endSession(token)
      else
        logRendererEvent('warn', 'auth', 'refresh_user_failed_without_logout', { message: messageOf(error) })
    }
  }

  function handleLogout(): void {
    const token = authSession()?.session.token
    if (!token) return
    endSession(token)
    cancelRendererTasks()
    // Nobody waits for the cloud: signing out works without a network too.
    logout(token).catch(() => {})
  }

  /** Back to the sign-in screen. Nothing that was open stays for the next user. */
  function endSession(token: string): void {
    setProfileMenuOpen(false)
    setAboutOpen(false)
    clearStoredAuthSession(token).catch((error) =>
      logRendererEvent('error', 'auth', 'session_not_cleared', { message: messageOf(error) }),
    )
    setAuthSession(null)
  }

  const toggleWindowMaximize = () => void bridge?.window.toggleMaximize()

  const account = (session: AuthSession): AccountProps => ({
    profileMenuOpen: profileMenuOpen(),
    userName: session.user.displayName,
    userEmail: session.user.email,
    updateState: appUpdateState(),
    showDailySummaryEntry: true,
    dailySummaryActive: false,
    showQuickMessageEntry: true,
    quickMessageActive: false,
    showWikiEntry: true,
    wikiActive: false,
    onToggleProfile: () => setProfileMenuOpen((open) => !open),
    onCloseProfile: () => setProfileMenuOpen(false),
    onOpenAbout: () => {
      setProfileMenuOpen(false)
      setAboutOpen(true)
    },
    onLogout: handleLogout,
    onCheckUpdate: checkUpdate,
    onInstallUpdate: () => follow(bridge?.updates.downloadAndInstall()),
  })

  return (
    <Show
      when={authSession()}
      fallback={
        <AuthScreen
          showStageBadge={showStageBadge()}
          onAuthenticated={setAuthSession}
          onToggleWindowMaximize={toggleWindowMaximize}
        />
      }
    >
      {(session) => (
        <>
          <div
            class="frame"
            style={{
              '--project-rail-width': layout.projectRailWidth(),
              '--navigation-rail-width': layout.navigationRailWidth(),
            }}
          >
            <AppTitlebar
              title="Quillmere"
              balanceLabel=""
              balanceTitle=""
              balanceHighlighted={false}
              balanceLow={false}
              onOpenBilling={() => {}}
              onToggleWindowMaximize={toggleWindowMaximize}
            />
            <main
              ref={layout.bindShellRef}
              class="shell"
              classList={{ resizing: layout.isResizing() }}
              style={{ 'grid-template-columns': layout.gridTemplate() }}
            >
              <ProjectColumn layout={layout} showStageBadge={showStageBadge()} account={account(session())} />
              <Column panel="tasks" layout={layout} collapsed={layout.tasksCollapsed()} />
              <section class="workspace" />
            </main>
          </div>
          <AboutDialog open={aboutOpen()} onClose={() => setAboutOpen(false)} />
        </>
      )}
    </Show>
  )
}
