import { buildCustomAgentModelOption } from '@quillmere/domain/custom-models'
import type { AgentRuntimeRegistry } from '@quillmere/domain/registry'
import type { AgentSelection } from '@quillmere/domain/selection'
import { createMemo, createRoot, createSignal, Show } from 'solid-js'
import { createStore } from 'solid-js/store'
import { render } from 'solid-js/web'
import { setLanguage } from '../../../text/t.ts'
import { Dialog } from '../../../ui/dialog.tsx'
import { QuestionDialog } from '../../../ui/question-dialog.tsx'
import { DEFAULT_AGENT_SELECTION_V2 } from '../../lookup.ts'
import { BOOTSTRAP_MANAGED_MODEL_CATALOG, buildPageModelRegistry } from '../../overlay.ts'
import { AgentModelPicker, type AgentModelPickerProps } from '../agent-model-picker.tsx'
import '../../../ui/base.css'

const custom = buildCustomAgentModelOption({
  id: 'glm',
  providerId: 'lab',
  providerLabel: 'My own lab with a rather long name',
  label: 'GLM at home',
  standardModelId: 'glm-5.2',
  upstreamModel: 'lab/glm-5.2-fp8-extended-context',
  baseUrl: 'https://models.example/v1',
  wireApi: 'chat',
  createdAt: '',
  updatedAt: '',
})

/** State of this test page. The browser test sets and reads it. */
const [catalog, setCatalog] = createSignal<unknown>(BOOTSTRAP_MANAGED_MODEL_CATALOG)
const [ownRegistry, setRegistry] = createSignal<AgentRuntimeRegistry>()
const registry = () => ownRegistry() ?? buildPageModelRegistry([custom], catalog()).registry
const [position, setPosition] = createSignal('left: 300px; top: 600px')
const [owner, setOwner] = createStore<{
  model: string
  thinkingLevel: string
  selection?: AgentSelection
  menuDirection?: string
  disabled?: boolean
}>({ model: '', thinkingLevel: '', selection: DEFAULT_AGENT_SELECTION_V2 })
const [dialogOpen, setDialogOpen] = createSignal(false)
const applied: AgentSelection[] = []
const dialogEvents: string[] = []
const controls = {
  bootstrapCatalog: BOOTSTRAP_MANAGED_MODEL_CATALOG,
  setCatalog,
  registry,
  setRegistry,
  setPosition,
  setOwner,
  setDialogOpen,
  setLanguage,
  applied,
  dialogEvents,
  dialogOpen,
}
declare global {
  var pickerPage: typeof controls
}
globalThis.pickerPage = controls

const heard = (event: Event) => dialogEvents.push(event.type)

const models = createRoot(() => createMemo(() => ({ customModels: [custom], registry: registry() })))

const Picker = (props: Partial<AgentModelPickerProps>) => (
  <AgentModelPicker
    model={owner.model}
    thinkingLevel={owner.thinkingLevel}
    selection={owner.selection}
    menuDirection={owner.menuDirection}
    disabled={owner.disabled}
    models={models()}
    onSelectV2={(selection) => {
      // Copy the selection like the real application does, which sends it to the main process and puts it into a
      // store. Copying would fail if the selection were not a plain object.
      applied.push(structuredClone(selection))
      setOwner('selection', selection)
    }}
    {...props}
  />
)

function Page() {
  return (
    <div style={{ height: '100%', overflow: 'auto' }}>
      <div style={{ height: '2000px', position: 'relative' }}>
        <div id="bare" style={`position: absolute; ${position()}`}>
          <Picker onAddCustomModel={() => setDialogOpen(true)} />
        </div>
      </div>
      <Show when={dialogOpen()}>
        <Dialog open onClose={() => setDialogOpen(false)} labelledBy="role-title">
          <form
            style={{ width: '480px', padding: '24px' }}
            onSubmit={(event) => {
              event.preventDefault()
              heard(event)
            }}
            onClick={heard}
            onMouseDown={heard}
            onPointerDown={heard}
            onKeyDown={heard}
            onInput={heard}
            onFocusIn={heard}
          >
            <h2 id="role-title">Role</h2>
            <input class="input" aria-label="Name" data-autofocus />
            <Picker menuDirection="down" />
          </form>
        </Dialog>
      </Show>
      <QuestionDialog />
    </div>
  )
}

render(Page, document.getElementById('root')!)
