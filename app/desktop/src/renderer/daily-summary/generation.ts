import type { Project, Task, Workflow } from '@quillmere/domain/cloud-records'
import { createStaleGuard } from '@quillmere/domain/concurrency'
import { batch, createSignal, onCleanup } from 'solid-js'
import { messageOf } from '../lib/log.ts'
import { t } from '../text/t.ts'
import { buildDailySummaryContext } from './context.ts'
import { generateDailySummaryWithModel } from './generate.ts'
import { loadDailySummarySnapshot } from './load.ts'
import type {
  CurrentUser,
  DailySummaryHistoryItem,
  DailySummaryModelChoice,
  DailySummaryRange,
} from './records.ts'

/** While it is not idle its dialog is open. */
export type GenerationStatus = 'idle' | 'running' | 'complete' | 'error'

export interface DailySummaryGenerationLine {
  kind: 'progress' | 'model' | 'problem'
  text: string
}

/** Everything a run needs, as it was when the user asked for it. */
interface GenerationRequest {
  token: string
  currentUser: CurrentUser
  projects: readonly Project[]
  workflows: readonly Workflow[]
  tasks: readonly Task[]
  activeProjectId: string
  projectId: string
  range: DailySummaryRange
  choice: DailySummaryModelChoice
  /** Of the chosen model, as its user knows it. */
  modelName: string
}

/** The making of one summary, up to the user's word on it. `keep` gets it as soon as it is there: the window may close
 * before that word. Nothing of a run comes through after its page has closed. */
export function createGeneration(keep: (summary: DailySummaryHistoryItem) => void) {
  const [status, setStatus] = createSignal<GenerationStatus>('idle')
  const [lines, setLines] = createSignal<DailySummaryGenerationLine[]>([])
  const [pending, setPending] = createSignal<DailySummaryHistoryItem>()
  const runs = createStaleGuard()
  onCleanup(runs.cancel)

  const append = (kind: DailySummaryGenerationLine['kind'], text: string) => {
    if (text) setLines((before) => [...before, { kind, text }])
  }

  async function generate(request: GenerationRequest): Promise<void> {
    const isNewest = runs.begin()
    batch(() => {
      setPending()
      setLines([])
      setStatus('running')
    })
    append('progress', t('dailySummaryStreamLoadingServerData'))
    try {
      await run(request, isNewest)
    } catch (error) {
      if (!isNewest()) return
      append('problem', messageOf(error) || t('dailySummaryGenerationFailed'))
      setStatus('error')
    }
  }

  async function run(request: GenerationRequest, isNewest: () => boolean): Promise<void> {
    const { token, currentUser, projectId, range, choice, modelName } = request
    const snapshot = await loadDailySummarySnapshot({
      ...request,
      view: 'project',
      itemId: projectId,
      onMissingCommits(problem) {
        if (isNewest()) append('problem', problem)
      },
    })
    if (!isNewest()) return
    const context = buildDailySummaryContext(snapshot, 'project', projectId, range)
    const events = generateDailySummaryWithModel({
      userId: currentUser.id,
      token,
      context,
      selection: choice,
      modelName,
    })
    for await (const event of events) {
      if (!isNewest()) return
      if (event.kind === 'complete') {
        const problems = lines().filter(({ kind }) => kind === 'problem')
        const summary = { ...event.summary, omissions: problems.map(({ text }) => text) }
        keep(summary)
        setPending(summary)
        setStatus('complete')
      } else append(event.kind === 'delta' ? 'model' : 'progress', event.text)
    }
  }

  const finish = () => {
    setPending()
    setStatus('idle')
  }
  return {
    status,
    lines,
    generate,
    /** The finished summary, to show it. */
    take(): DailySummaryHistoryItem | undefined {
      const summary = pending()
      finish()
      return summary
    },
    /** Puts a failure away. Work that goes on, and a summary that nobody has taken, stay. */
    close(): void {
      if (status() === 'error') finish()
    },
    /** Also leaves work that goes on; what still comes of it counts no more. */
    cancel(): void {
      runs.cancel()
      finish()
    },
  }
}
