import { buildSettings } from '@quillmere/domain/build-settings'
import X from 'lucide-solid/icons/x'
import { createEffect, createSignal } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { t } from '../text/t.ts'
import { Dialog } from '../ui/dialog.tsx'
import './about-dialog.css'

const LOADING = 'Loading...'

export function AboutDialog(props: { open: boolean; onClose: () => void }) {
  const bridge = getBridge()
  const [runtimeVersion, setRuntimeVersion] = createSignal(LOADING)
  createEffect(() => {
    if (!props.open || runtimeVersion() !== LOADING) return
    bridge?.agent.getCodexRuntimeInfo().then(
      (info) => setRuntimeVersion(info.version || 'Unavailable'),
      () => setRuntimeVersion('Unavailable'),
    )
  })
  return (
    <Dialog open={props.open} onClose={props.onClose} labelledBy="about-title" class="notice about">
      <header class="dialog-head">
        <h2 id="about-title">About Quillmere</h2>
        <button
          type="button"
          class="icon-button"
          title={t('close')}
          aria-label="Close About"
          data-autofocus
          onClick={() => props.onClose()}
        >
          <X size={16} />
        </button>
      </header>
      <p>
        Quillmere is an AI-native development workspace for teams that coordinate repositories, workflows,
        task branches, and agent sessions in one desktop app.
      </p>
      <dl>
        <dt>Version</dt>
        <dd class="selectable">{bridge?.appInfo.version || bridge?.version || 'Unknown'}</dd>
        <dt>Codex Runtime</dt>
        <dd class="selectable">{runtimeVersion()}</dd>
        <dt>Git Commit</dt>
        <dd class="selectable">{bridge?.appInfo.gitCommit || 'Unknown'}</dd>
      </dl>
      <p class="selectable">
        Contact:{' '}
        <a href={`mailto:${buildSettings.supportAddress}`} target="_blank" rel="noreferrer">
          {buildSettings.supportAddress}
        </a>
      </p>
    </Dialog>
  )
}
