import { AboutDialog } from '../shell/about-dialog.tsx'
import { InsufficientBalanceDialog } from './insufficient-balance-dialog.tsx'
import type { Page } from './page.ts'

/** Everything that opens over the frame. */
export function Dialogs({ page }: { page: Page }) {
  const { dialogs } = page
  return (
    <>
      <InsufficientBalanceDialog
        open={dialogs.insufficientBalance()}
        onClose={dialogs.closeInsufficientBalanceDialog}
        onOpenBilling={() => {
          dialogs.closeInsufficientBalanceDialog()
          dialogs.openSettings('recharge')
        }}
      />
      <AboutDialog open={dialogs.about()} onClose={() => dialogs.setAbout(false)} />
    </>
  )
}
