import X from 'lucide-solid/icons/x'
import { t } from '../text/t.ts'
import { Dialog } from '../ui/dialog.tsx'

interface InsufficientBalanceDialogProps {
  open: boolean
  onClose: () => void
  onOpenBilling: () => void
}

export function InsufficientBalanceDialog(props: InsufficientBalanceDialogProps) {
  return (
    <Dialog open={props.open} onClose={props.onClose} labelledBy="balance-title" class="notice">
      <header class="dialog-head">
        <h2 id="balance-title">Balance exhausted</h2>
        <button
          type="button"
          class="icon-button"
          title={t('close')}
          aria-label="Close balance notice"
          onClick={() => props.onClose()}
        >
          <X size={16} />
        </button>
      </header>
      <p>Your balance has been used up. Please go to Settings -&gt; Bills & Usage to recharge.</p>
      <footer class="dialog-foot">
        <button type="button" class="button" onClick={() => props.onClose()}>
          {t('cancel')}
        </button>
        <button type="button" class="button main" data-autofocus onClick={() => props.onOpenBilling()}>
          {t('billsUsage')}
        </button>
      </footer>
    </Dialog>
  )
}
