import type { QuickMessageWorkspace } from '@quillmere/domain/cloud-records'
import FolderOpen from 'lucide-solid/icons/folder-open'
import Server from 'lucide-solid/icons/server'
import { createSignal, createUniqueId, For, type JSX, onCleanup, Show } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { createFolderPicker } from '../lib/folder-picker.ts'
import { messageOf } from '../lib/log.ts'
import { unquotedPath } from '../lib/path-parts.ts'
import { t } from '../text/t.ts'
import { Field } from '../ui/field.tsx'
import { FormDialog } from '../ui/form-dialog.tsx'
import type { QuickMessageWorkspaceHistory } from './records.ts'
import '../ui/segments.css'

interface WorkspaceDialogProps {
  workspace: QuickMessageWorkspace
  /** The folders and SSH hosts that the user has entered before. They are suggested while the user types. */
  history: QuickMessageWorkspaceHistory
  onRecord: (workspace: QuickMessageWorkspace) => void
  /** Called with the SSH host when it has been reached. */
  onReached: (target: string) => void
  onSave: (workspace: QuickMessageWorkspace) => void
  onClose: () => void
}

/** The dialog in which the user chooses where the agent of the open chat works: in a folder on this machine or on an
 * SSH host. */
export function WorkspaceDialog(props: WorkspaceDialogProps) {
  const form = createWorkspaceForm(props)
  const Tab = (own: { kind: 'local' | 'ssh' }) => (
    <button
      type="button"
      role="tab"
      aria-selected={form.kind() === own.kind}
      onClick={() => form.setKind(own.kind)}
    >
      {t(own.kind === 'ssh' ? 'sshWorkspace' : 'localWorkspace')}
    </button>
  )
  return (
    <FormDialog
      title={t('quickMessageWorkspace')}
      error={form.message().ok ? '' : form.message().text}
      submitting={form.saving()}
      saveDisabled={form.busy()}
      onClose={props.onClose}
      onSubmit={() => void form.save()}
    >
      <div class="segments" role="tablist" aria-label={t('quickMessageWorkspace')}>
        <Tab kind="local" />
        <Tab kind="ssh" />
      </div>
      <Show when={form.kind() === 'ssh'} fallback={<LocalFields form={form} history={props.history} />}>
        <SshFields form={form} history={props.history} />
      </Show>
    </FormDialog>
  )
}

type WorkspaceForm = ReturnType<typeof createWorkspaceForm>
interface FieldsProps {
  form: WorkspaceForm
  history: QuickMessageWorkspaceHistory
}

const LocalFields = ({ form, history }: FieldsProps) => (
  <div>
    <div class="field-with-button">
      <SuggestingField
        label={t('workspaceDirectory')}
        placeholder={t('quickMessageLocalWorkspaceShort')}
        suggestions={history.localPaths}
        value={form.localPath()}
        onInput={form.setLocalPath}
        onBlur={form.record}
      />
      <button
        type="button"
        class="button square"
        title={t('quickMessageChooseLocalWorkspace')}
        aria-label={t('quickMessageChooseLocalWorkspace')}
        onClick={() => form.picker.ask(form.localPath().trim())}
      >
        <FolderOpen size={16} />
      </button>
    </div>
    <p class="message">{t('quickMessageLocalWorkspaceHint')}</p>
  </div>
)

const SshFields = ({ form, history }: FieldsProps) => (
  <>
    <SuggestingField
      label={t('sshTarget')}
      placeholder="user@host"
      suggestions={history.sshTargets}
      value={form.sshTarget()}
      onInput={form.setSshTarget}
      onBlur={form.record}
    />
    <div>
      <div class="field-with-button">
        <SuggestingField
          label={t('workspaceDirectory')}
          suggestions={history.remotePaths}
          value={form.remotePath()}
          onInput={form.setRemotePath}
          onBlur={form.record}
        />
        <button
          type="button"
          class="button"
          aria-busy={form.busy()}
          aria-disabled={form.busy()}
          onClick={() => void form.detect()}
        >
          <Server size={14} />
          {t('quickMessageWorkspaceDetect')}
        </button>
      </div>
      <p class="message success" role="status">
        {form.message().ok ? form.message().text : ''}
      </p>
    </div>
  </>
)

type SuggestingFieldProps = Parameters<typeof Field>[0] & { suggestions: readonly string[] }

function SuggestingField(props: SuggestingFieldProps): JSX.Element {
  const listId = createUniqueId()
  return (
    <>
      <Field {...props} list={listId} autocomplete="off" spellcheck={false} />
      <datalist id={listId}>
        <For each={props.suggestions}>{(suggestion) => <option value={suggestion} />}</For>
      </datalist>
    </>
  )
}

const silent = { ok: true, text: '' }

function createWorkspaceForm(props: WorkspaceDialogProps) {
  const { workspace } = props
  const isSsh = workspace.kind === 'ssh'
  const [kind, setKind] = createSignal(workspace.kind)
  const [localPath, setLocalPath] = createSignal((!isSsh && workspace.path) || '')
  const [sshTarget, setSshTarget] = createSignal(isSsh ? workspace.target : '')
  const [remotePath, setRemotePath] = createSignal((isSsh && workspace.path) || '~')
  const [message, setMessage] = createSignal(silent)
  /** True while the SSH host is being checked. */
  const [busy, setBusy] = createSignal(false)
  const [saving, setSaving] = createSignal(false)
  let isOpen = true
  onCleanup(() => {
    isOpen = false
  })
  const typed = (): QuickMessageWorkspace =>
    kind() === 'ssh'
      ? { kind: 'ssh', target: sshTarget().trim(), path: remotePath().trim() || '~' }
      : { kind: 'local', ...(localPath().trim() && { path: localPath().trim() }) }

  /** Returns an input handler that stores the typed text. The handler also removes the message below the
   * fields, which was about the old text. */
  const type = (set: (text: string) => void) => (text: string) => {
    set(text)
    setMessage(silent)
  }

  function record(): void {
    const workspace = typed()
    if (workspace.kind === 'local' || workspace.target) props.onRecord(workspace)
  }

  /** Checks the SSH host and the directory there. Resolves to the workspace, with the directory's full path as the
   * host reports it. Resolves to `undefined` if an agent cannot work there. */
  async function detect(): Promise<QuickMessageWorkspace | undefined> {
    const workspace = typed()
    if (workspace.kind !== 'ssh' || busy()) return
    if (!workspace.target) return void setMessage({ ok: false, text: t('sshTargetRequired') })
    const requested = { target: sshTarget(), path: remotePath() }
    setBusy(true)
    setMessage(silent)
    const answer = await validateRemoteWorkspace(workspace)
    setBusy(false)
    // Ignore the result if the user has edited the fields during the check.
    if (sshTarget() !== requested.target || remotePath() !== requested.path || kind() !== 'ssh') return
    if (answer.error !== undefined) return void setMessage({ ok: false, text: answer.error })
    const found = { ...workspace, path: answer.path }
    setMessage({ ok: true, text: t('quickMessageWorkspaceReady') })
    setRemotePath(found.path)
    props.onReached(found.target)
    props.onRecord(found)
    return found
  }

  const picker = createFolderPicker(
    (path) => {
      setLocalPath(path)
      setMessage(silent)
      props.onRecord({ kind: 'local', path })
    },
    (text) => setMessage({ ok: false, text }),
  )

  async function localWorkspace(): Promise<QuickMessageWorkspace | undefined> {
    await picker.answered()
    const path = localPath().trim()
    if (isAbsolutePath(path)) return { kind: 'local', ...(path && { path }) }
    // Reject a relative path, because its meaning would depend on the folder from which the application was started.
    setMessage({ ok: false, text: t('wholePathRequired') })
  }

  return {
    kind,
    setKind(next: 'local' | 'ssh'): void {
      setKind(next)
      setMessage(silent)
    },
    localPath,
    setLocalPath: type((path) => setLocalPath(unquotedPath(path))),
    sshTarget,
    setSshTarget: type(setSshTarget),
    remotePath,
    setRemotePath: type(setRemotePath),
    message,
    busy,
    saving,
    record,
    detect,
    picker,
    /** Checks the fields and saves the workspace. If the dialog was closed during the check, nothing is saved:
     * another chat may be open by now and would get the workspace. */
    async save(): Promise<void> {
      setSaving(true)
      const workspace = kind() === 'ssh' ? await detect() : await localWorkspace()
      setSaving(false)
      if (workspace && isOpen) props.onSave(workspace)
    },
  }
}

/** True if the path is absolute or begins with `~`. An empty path is allowed, too: the chat then gets a new folder of
 * its own. */
const isAbsolutePath = (path: string): boolean => !path || /^(?:\/|~(?:$|[\\/])|[a-z]:[\\/]|\\\\)/i.test(path)

async function validateRemoteWorkspace({
  target,
  path,
}: Extract<QuickMessageWorkspace, { kind: 'ssh' }>): Promise<{ path: string; error?: string }> {
  const failed = (error?: string) => ({ path, error: error || t('sshConnectionFailed') })
  try {
    const answer = await getBridge()?.workspace.validateRemotePath({ target, path })
    if (!answer) return failed('Remote workspace validation is unavailable.')
    return answer.ok ? { path: answer.path } : failed(answer.error)
  } catch (error) {
    return failed(messageOf(error))
  }
}
