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

/** State of the generation. The dialog is open in all states but `idle`. */
export type GenerationStatus = 'idle' | 'running' | 'complete' | 'error'

export interface DailySummaryGenerationLine {
  kind: 'progress' | 'model' | 'problem'
  text: string
}

/** Everything that is needed to generate a summary. Collected when the user starts it, so that later changes on the
 * page have no effect. */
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
  /** The name of the model, as the summary shows it. */
  modelName: string
}

/** Generates one summary at a time. A finished summary is saved at once by `keep`, because the user may close the
 * window before confirming it in the dialog. After the page has been closed, results are ignored. */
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
    /** Closes the dialog and returns the finished summary. */
    take(): DailySummaryHistoryItem | undefined {
      const summary = pending()
      finish()
      return summary
    },
    /** Closes the dialog if the generation has failed. In the other states, the user has to cancel or confirm first. */
    close(): void {
      if (status() === 'error') finish()
    },
    /** Closes the dialog in any state. If a summary is being generated, its result is ignored. */
    cancel(): void {
      runs.cancel()
      finish()
    },
  }
}
