import FolderOpen from 'lucide-solid/icons/folder-open'
import RefreshCw from 'lucide-solid/icons/refresh-cw'
import Server from 'lucide-solid/icons/server'
import { For, type JSX, Show } from 'solid-js'
import { escapeBidi } from '../../lib/escape-bidi.ts'
import { t } from '../../text/t.ts'
import { Field } from '../../ui/field.tsx'
import { markBidi } from '../../ui/mark-bidi.tsx'
import { OriginChoice } from '../origin-choice.tsx'
import { originMismatchText } from '../origin-mismatch.ts'
import type { RemoteBrowser } from './remote-browser.ts'
import type { WorkspaceChoice } from './workspace-choice.ts'

interface WorkspaceFieldsProps {
  mode: 'create' | 'edit'
  workspace: WorkspaceChoice
  /** The folder in which the system's folder dialog starts while the field is empty. */
  defaultPath: string
}

/** The fields for a task's workspace: this machine or an SSH host, and the directory there. */
export function WorkspaceFields(props: WorkspaceFieldsProps) {
  const { workspace } = props
  const Tab = (own: { kind: 'local' | 'ssh' }) => (
    <button
      type="button"
      role="tab"
      aria-selected={workspace.kind() === own.kind}
      onClick={() => workspace.choose(own.kind)}
    >
      {t(own.kind === 'ssh' ? 'sshWorkspace' : 'localWorkspace')}
    </button>
  )
  return (
    <>
      <div class="segments" role="tablist" aria-label={t('workspaceLocation')}>
        <Tab kind="local" />
        <Tab kind="ssh" />
      </div>
      <Show
        when={workspace.kind() === 'ssh'}
        fallback={
          <DirectoryField {...props}>
            <button
              type="button"
              class="button square"
              aria-label={t('quickMessageChooseLocalWorkspace')}
              title={t('quickMessageChooseLocalWorkspace')}
              onClick={() => workspace.pickLocal(workspace.local.path().trim() || props.defaultPath || '~')}
            >
              <FolderOpen size={16} />
            </button>
          </DirectoryField>
        }
      >
        <RemoteFields {...props} />
      </Show>
    </>
  )
}

function RemoteFields(props: WorkspaceFieldsProps) {
  const { workspace } = props
  const { browser } = workspace
  let answers!: HTMLDivElement
  /** Returns a click handler that sends a request to the SSH host. When the response has arrived, the handler scrolls
   * to it, because it may be below the visible part of the dialog. */
  const ask = (question: () => Promise<void>) => async (event: { currentTarget: HTMLElement }) => {
    const button = event.currentTarget
    if (browser.busy()) return
    await question()
    if (document.activeElement === button) answers.scrollIntoView({ block: 'nearest' })
  }
  return (
    <>
      <div>
        <div class="field-with-button">
          <Field
            label={`${t('sshTarget')} *`}
            placeholder="user@host"
            autocomplete="off"
            spellcheck={false}
            value={workspace.sshTarget()}
            onInput={workspace.setTarget}
            onBlur={() => workspace.sshTarget().trim() && workspace.check()}
          />
          <button
            type="button"
            class="button square"
            aria-label={t('testSsh')}
            title={t('testSsh')}
            aria-disabled={browser.busy()}
            onClick={ask(browser.test)}
          >
            <Server size={16} />
          </button>
        </div>
        <p
          class="message selectable steady-hint"
          classList={{ error: !workspace.hostMessage().ok }}
          role="status"
        >
          {workspace.hostMessage().text}
        </p>
      </div>
      <DirectoryField {...props}>
        <button
          type="button"
          class="button square"
          aria-label={t('browseRemoteDirectory')}
          title={t('browseRemoteDirectory')}
          aria-disabled={browser.busy()}
          onClick={ask(browser.list)}
        >
          <RefreshCw size={16} />
        </button>
      </DirectoryField>
      <div ref={answers} class="remote-directories">
        <RemoteDirectories
          browser={browser}
          hidden={workspace.hostMessage().text}
          onChoose={workspace.pickRemote}
        />
      </div>
    </>
  )
}

interface RemoteDirectoriesProps {
  browser: RemoteBrowser
  /** Text of a message that another field already shows. It is not repeated here. */
  hidden: string
  onChoose: (path: string) => void
}

/** The list of subdirectories on the SSH host. The user clicks one to select it. */
const RemoteDirectories = (props: RemoteDirectoriesProps) => (
  <>
    <Show when={props.browser.listing()?.path}>
      {(path) => (
        <p class="message cut" title={escapeBidi(path())}>
          {markBidi(path())}
        </p>
      )}
    </Show>
    <Show when={props.browser.message().text !== props.hidden && props.browser.message().text}>
      <p class="message selectable" classList={{ error: !props.browser.message().ok }} role="status">
        {props.browser.message().text}
      </p>
    </Show>
    <Show when={props.browser.listing()?.entries.length}>
      <ul>
        <For each={props.browser.listing()?.entries}>
          {({ name, path }) => (
            <li>
              <button
                type="button"
                class="line"
                title={escapeBidi(path)}
                onClick={() => props.onChoose(path)}
              >
                <span class="cut">{markBidi(name)}</span>
              </button>
            </li>
          )}
        </For>
      </ul>
    </Show>
  </>
)

/** The field for the task's directory, with a hint below. The button next to it is passed as children. */
function DirectoryField(props: WorkspaceFieldsProps & { children: JSX.Element }) {
  const { workspace } = props
  const hint = () => workspaceDirectoryHint(props.mode, workspace)
  return (
    <div>
      <div class="field-with-button">
        <Field
          label={`${t('workspaceDirectory')} *`}
          autocomplete="off"
          spellcheck={false}
          title={hint().text}
          value={workspace.directory().path()}
          onInput={workspace.setPath}
          onFocus={() => workspace.directory().enter()}
          onBlur={workspace.check}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' || event.isComposing || workspace.ready()) return
            event.preventDefault()
            void workspace.check()
          }}
        />
        {props.children}
      </div>
      <p class="message selectable steady-hint" classList={{ error: hint().failed }} role="status">
        {hint().text}
      </p>
      <Show when={workspace.originMismatch()}>
        {(choice) => (
          <div class="choices">
            <OriginChoice {...choice()} />
          </div>
        )}
      </Show>
    </div>
  )
}

/** Returns the hint below the directory field. It says what will happen in the directory, or why the directory cannot
 * be used. */
function workspaceDirectoryHint(mode: 'create' | 'edit', workspace: WorkspaceChoice) {
  const { pickFailure, directory } = workspace
  const message = (text: string, failed = false) => ({ text, failed })
  const { detecting, detection } = directory()
  if (pickFailure()) return message(pickFailure(), true)
  if (mode === 'edit') return message(t('workspaceBindingPathHint'))
  if (detecting()) return message(t('workspaceDirectoryDetecting'))
  const found = detection()
  if (!found || found.isUnreachable) return message(t('workspaceDirectoryAutoHint'))
  if (!found.ok) return message(found.error || t('workspaceDirectoryDetectFailed'), true)
  if (found.setupMode === 'existing-repo')
    return message(t('workspaceDirectoryExistingRepoHint', { path: found.existingRepoPath || found.path }))
  const choice = workspace.originMismatch()
  const question = choice ? originMismatchText(choice) : ''
  return message(
    choice && workspace.mustChooseOrigin()
      ? question
      : `${t('workspaceDirectoryCloneHint')} ${question}`.trim(),
  )
}
