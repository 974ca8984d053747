import type { AgentModelOption } from '@quillmere/domain/catalog'
import type { Project, Task, Workflow } from '@quillmere/domain/cloud-records'
import type { AgentRuntimeRegistry } from '@quillmere/domain/registry'
import type { AgentSelection } from '@quillmere/domain/selection'
import { t } from '../text/t.ts'
import type { CurrentUser } from './records.ts'

export interface DailySummaryPageProps {
  projects: readonly Project[]
  workflows: readonly Workflow[]
  tasks: readonly Task[]
  activeProjectId: string
  token: string
  currentUser: CurrentUser
  /** What the open task works with, else the defaults. */
  defaultModel: string
  defaultThinkingLevel: string
  defaultSelection?: AgentSelection
  customModels: readonly AgentModelOption[]
  modelRegistry: AgentRuntimeRegistry
  /** Null while it is not known. */
  balanceUsdCents: number | null
  onInsufficientBalance: () => void
}

/** Reports on a project over a time range, and those that were made before. */
export function DailySummaryPage(_props: DailySummaryPageProps) {
  return <section class="daily-summary-page" aria-label={t('dailySummary')} />
}
