import type { AuthSession } from '@quillmere/domain/cloud-records'
import type { SettingsSection } from '../settings/sections.ts'
import type { AccountProps } from '../shell/panel-footer.tsx'
import type { AppStore } from './app-store.ts'
import type { Screen } from './screens.ts'
import type { Updates } from './updates.ts'

/** Returns the props of the account menu and of the buttons beside it. The buttons open pages such as the wiki,
 * which replace the task list and the selected task. */
export function createAccountMenu(
  { menus, dialogs, screens }: Pick<AppStore, 'menus' | 'dialogs' | 'screens'>,
  updates: Updates,
  signOut: () => void,
) {
  const toggle = (screen: Screen) => () => {
    menus.resetFloatingState()
    screens.toggle(screen)
  }
  const openSettings = (section: SettingsSection) => () => {
    menus.resetFloatingState()
    dialogs.openSettings(section)
  }
  return ({ user }: AuthSession): AccountProps => ({
    profileMenuOpen: menus.profileOpen(),
    userName: user.displayName,
    userEmail: user.email,
    updateState: updates.appUpdateState(),
    dailySummaryActive: screens.isOpen('daily-summary'),
    quickMessageActive: screens.isOpen('quick-messages'),
    wikiActive: screens.isOpen('wiki'),
    onToggleProfile: menus.toggleProfile,
    onCloseProfile: menus.resetFloatingState,
    onOpenDailySummary: toggle('daily-summary'),
    onOpenQuickMessage: toggle('quick-messages'),
    onOpenWiki: toggle('wiki'),
    onOpenSettings: openSettings('basic'),
    onOpenRecharge: openSettings('recharge'),
    onOpenAbout: () => {
      menus.resetFloatingState()
      dialogs.setAbout(true)
    },
    onLogout: () => {
      menus.resetFloatingState()
      signOut()
    },
    onCheckUpdate: updates.checkUpdate,
    onInstallUpdate: updates.installUpdate,
  })
}
