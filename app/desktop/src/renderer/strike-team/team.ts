import type { AgentSelection } from '@quillmere/domain/selection'
import { createMemo, createSignal } from 'solid-js'
import { logRendererEvent, messageOf } from '../lib/log.ts'
import type { KnownModels } from '../models/stored-choice.ts'
import { openDocument } from '../storage/document.ts'
import { cacheSafe, readLocalJson } from '../storage/json-cache.ts'
import { t } from '../text/t.ts'
import {
  findLatestActivity,
  mergeStrikeTeamActivity,
  normalizeStrikeTeamLocalActivity,
  type StrikeTeamActivityEntry,
} from './activity.ts'
import { agentCard, isActive } from './agents.ts'
import {
  buildStrikeTeamModelOptions,
  normalizeStrikeTeamModelPool,
  strikeTeamModelOptionKey,
} from './model-pool.ts'
import {
  availableRoles,
  defaultRoleDefinitions,
  nextStrikeTeamRoleId,
  readStrikeTeamRoles,
  type StrikeTeamRole,
} from './roles.ts'

export interface StrikeTeamPageProps {
  /** Task of the team. To show another task, create a new page. */
  parentTaskId: string
  sessionTitle: string
  contextLabel: string
  /** Model of the coordinator, and the initial choice for a new role. */
  selection: AgentSelection
  models: KnownModels
  onOpenCustomModelSettings: () => void
  onClose: () => void
}

/** State of one task's team: its roles and its activity log. Both are stored only on this machine and shared by all
 * users who open the task here. */
export function createStrikeTeam(props: StrikeTeamPageProps) {
  const task = cacheSafe(props.parentTaskId)
  const storedRoles = openDocument({
    key: `strike-team/roles-v1/task/${task}`,
    parse: readStrikeTeamRoles,
    empty: [],
  })
  const storedActivity = openDocument({
    key: `strike-team/activity-v1/task/${task}`,
    parse: normalizeStrikeTeamLocalActivity,
    empty: [],
  })
  const [storedPool, setStoredPool] = createSignal<unknown>()
  const poolRead = readLocalJson<unknown>(`strike-team/model-pool-v2/task/${task}`, (value) => value, null)
  for (const read of [poolRead.then(setStoredPool), storedRoles.load(), storedActivity.load()])
    read.catch((error) =>
      logRendererEvent('warn', 'strike-team', 'read_failed', { message: messageOf(error) }),
    )

  const builtInRoles = createMemo(() =>
    defaultRoleDefinitions(
      normalizeStrikeTeamModelPool(storedPool(), props.selection, props.models.registry),
    ),
  )
  const roles = createMemo(() => availableRoles(storedRoles.value(), builtInRoles(), props.models.registry))
  const activity = createMemo(() => mergeStrikeTeamActivity(storedActivity.value()))

  const modelLabels = createMemo(
    () =>
      new Map(
        buildStrikeTeamModelOptions(props.models.registry).map(({ key, providerLabel, modelLabel }) => [
          key,
          `${providerLabel} · ${modelLabel}`,
        ]),
      ),
  )
  const roleModelLabel = (selection: StrikeTeamRole['selection']) =>
    modelLabels().get(strikeTeamModelOptionKey(selection)) ?? selection.modelId
  const agents = createMemo(() => roles().map((role) => agentCard(role, roleModelLabel(role.selection))))

  const [objective, setObjective] = createSignal('')
  const latestDirective = () => findLatestActivity(activity(), 'directive')

  return {
    roles,
    agents,
    activity,
    latestDirective,
    latestFeedback: () => findLatestActivity(activity(), 'feedback'),
    roleModelLabel,
    activeAgentCount: () => agents().filter(isActive).length,
    completedAgentCount: () => agents().filter(({ status }) => status === 'COMPLETED').length,
    currentObjective: () => objective() || latestDirective()?.body || t('strikeTeamDemoObjective'),
    /** True if an objective was submitted since the page opened. */
    hasNewObjective: () => objective() !== '',

    addRole(role: Pick<StrikeTeamRole, 'name' | 'presetId' | 'instructions' | 'selection'>): void {
      const createdAt = new Date().toISOString()
      storedRoles.change((stored) => {
        // Store the built-in roles, too, when the first role is added.
        const team = stored.length ? stored : builtInRoles()
        return [...team, { ...role, id: nextStrikeTeamRoleId(team), createdAt }]
      })
    },
    submitObjective(body: string): void {
      setObjective(body)
      const now = new Date()
      const entry: StrikeTeamActivityEntry = {
        id: `local:${now.getTime()}`,
        kind: 'directive',
        source: 'MAIN',
        target: 'TEAM',
        body,
        createdAt: now.toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' }),
        createdAtIso: now.toISOString(),
      }
      storedActivity.change((stored) => mergeStrikeTeamActivity(stored, [entry]))
    },
  }
}

export type StrikeTeam = ReturnType<typeof createStrikeTeam>
