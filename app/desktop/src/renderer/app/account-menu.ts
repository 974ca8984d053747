import type { AuthSession } from '@quillmere/domain/cloud-records'
import type { AccountProps } from '../shell/panel-footer.tsx'
import type { Page } from './page.ts'
import type { Updates } from './updates.ts'

/** Where the entries of the account menu and the page buttons beside it lead. */
export const createAccountMenu =
  ({ menus, dialogs }: Page, updates: Updates, handleLogout: () => void) =>
  ({ user }: AuthSession): AccountProps => ({
    profileMenuOpen: menus.profileOpen(),
    userName: user.displayName,
    userEmail: user.email,
    updateState: updates.appUpdateState(),
    showDailySummaryEntry: true,
    dailySummaryActive: false,
    showQuickMessageEntry: true,
    quickMessageActive: false,
    showWikiEntry: true,
    wikiActive: false,
    onToggleProfile: menus.toggleProfile,
    onCloseProfile: menus.resetFloatingState,
    onOpenAbout: () => {
      menus.resetFloatingState()
      dialogs.setAbout(true)
    },
    onLogout: handleLogout,
    onCheckUpdate: updates.checkUpdate,
    onInstallUpdate: updates.installUpdate,
  })
