import RefreshCw from 'lucide-solid/icons/refresh-cw'
import Warning from 'lucide-solid/icons/triangle-exclamation-point'
import X from 'lucide-solid/icons/x'
import { t } from '../text/t.ts'
import { Dialog } from '../ui/dialog.tsx'
import { SteadyLabel } from '../ui/steady-label.tsx'
import type { SshConnection } from './ssh-connection.ts'

const TITLE_ID = 'quick-message-ssh-title'
const TEXT_ID = 'quick-message-ssh-text'

/** A dialog that says why the SSH host of the open chat cannot be reached. It has a button to try again. */
export function SshUnavailableDialog(props: { connection: SshConnection }) {
  const { connection } = props
  const isChecking = () => connection.check()?.status === 'checking'
  return (
    <Dialog
      open={connection.isDialogOpen()}
      labelledBy={TITLE_ID}
      describedBy={TEXT_ID}
      isAlert
      class="notice ssh-unavailable"
      onClose={connection.closeDialog}
    >
      <header class="dialog-head">
        <Warning size={16} />
        <h2 id={TITLE_ID}>{t('quickMessageSshUnavailableTitle')}</h2>
        <button
          type="button"
          class="icon-button"
          title={t('close')}
          aria-label={t('close')}
          onClick={connection.closeDialog}
        >
          <X size={16} />
        </button>
      </header>
      <p id={TEXT_ID}>
        {t('quickMessageSshUnavailableDescription', { target: connection.check()?.target ?? '' })}
      </p>
      <pre class="selectable">{connection.check()?.error || t('sshConnectionFailed')}</pre>
      <footer class="dialog-foot">
        <button type="button" class="button" onClick={connection.closeDialog}>
          {t('cancel')}
        </button>
        <button
          type="button"
          class="button main"
          data-autofocus
          aria-busy={isChecking()}
          aria-disabled={isChecking()}
          onClick={() => !isChecking() && connection.retry()}
        >
          <RefreshCw size={14} classList={{ spinner: isChecking() }} />
          <SteadyLabel
            texts={[t('quickMessageSshReconnect'), t('quickMessageSshReconnecting')]}
            shown={t(isChecking() ? 'quickMessageSshReconnecting' : 'quickMessageSshReconnect')}
          />
        </button>
      </footer>
    </Dialog>
  )
}
