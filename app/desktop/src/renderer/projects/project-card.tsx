import type { Project } from '@quillmere/domain/cloud-records'
import Archive from 'lucide-solid/icons/archive'
import Ellipsis from 'lucide-solid/icons/ellipsis'
import LogOut from 'lucide-solid/icons/log-out'
import Pencil from 'lucide-solid/icons/pencil'
import RotateCcw from 'lucide-solid/icons/rotate-ccw'
import Trash from 'lucide-solid/icons/trash'
import { Show } from 'solid-js'
import { type CardAction, motionClasses } from '../shell/card-motion.ts'
import { t } from '../text/t.ts'
import { FloatingMenu } from '../ui/floating-menu.tsx'
import { isInteractiveTarget } from '../ui/interactive-target.ts'
import { MenuItem } from '../ui/menu.tsx'
import { formatProjectStatus, formatRepositoryLabel, formatTaskNoticeSummary } from './labels.ts'
import {
  canArchiveProject,
  canDestroyProject,
  canEditProject,
  canLeaveProject,
  canRestoreProject,
} from './rules.ts'
import '../ui/card.css'
import './project-card.css'

/** What the cards of a column share, and what can be done with a project from its own. */
export interface ProjectCardActions {
  activeProjectId: string
  openMenuProjectId: string | null
  motionProjectId?: string
  motionAction?: CardAction
  onSelectProject: (projectId: string) => void
  onToggleProjectMenu: (projectId: string) => void
  onEditProject: (project: Project) => void
  onArchiveProject: (project: Project) => void
  onRestoreProject: (project: Project) => void
  onDestroyProject: (project: Project) => void
  onLeaveProject: (project: Project) => void
}

interface ProjectCardProps {
  project: Project
  /** How many of its tasks wait for a review. */
  reviews: number
  column: ProjectCardActions
}

export function ProjectCard(props: ProjectCardProps) {
  let menuButton!: HTMLButtonElement
  const id = () => props.project.id
  const active = () => id() === props.column.activeProjectId
  const menuOpen = () => id() === props.column.openMenuProjectId
  const status = () => (props.project.isArchived ? 'archived' : 'active')
  const select = () => props.column.onSelectProject(id())
  return (
    // biome-ignore lint/a11y/useSemanticElements: a button cannot hold the card's own buttons
    <div
      class="card project-card"
      classList={{
        active: active(),
        archived: props.project.isArchived,
        'has-task-attention': props.reviews > 0,
        'menu-open': menuOpen(),
        ...motionClasses(id() === props.column.motionProjectId ? props.column.motionAction : undefined),
      }}
      role="button"
      tabindex="0"
      aria-label={props.project.name}
      aria-current={active()}
      data-motion-id={`project-${id()}`}
      onClick={(event) => {
        if (!isInteractiveTarget(event.target)) select()
      }}
      onKeyDown={(event) => {
        if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return
        event.preventDefault()
        select()
      }}
    >
      <div class="card-head">
        <div class="card-tags">
          <span class={`record-status project-status status-${status()} ${status()}`}>
            {formatProjectStatus(props.project)}
          </span>
          <Show when={props.reviews > 0}>
            <span
              class="dot attention-dot review"
              role="img"
              aria-label={formatTaskNoticeSummary(props.reviews)}
              title={formatTaskNoticeSummary(props.reviews)}
            />
          </Show>
        </div>
        <button
          ref={menuButton}
          type="button"
          class="icon-button small"
          title={`Project actions for ${props.project.name}`}
          aria-label={`Project actions for ${props.project.name}`}
          aria-haspopup="menu"
          aria-expanded={menuOpen()}
          onClick={() => props.column.onToggleProjectMenu(id())}
        >
          <Ellipsis size={16} />
        </button>
      </div>
      <h3 class="cut" title={props.project.name}>
        {props.project.name}
      </h3>
      <div class="cut card-detail" title={props.project.repositoryUrl}>
        {formatRepositoryLabel(props.project.repositoryUrl)}
      </div>
      <Show when={menuOpen()}>
        <ProjectMenu project={props.project} button={menuButton} actions={props.column} />
      </Show>
    </div>
  )
}

interface ProjectMenuProps {
  project: Project
  button: HTMLElement
  actions: ProjectCardActions
}

function ProjectMenu(props: ProjectMenuProps) {
  return (
    <FloatingMenu
      button={props.button}
      label={`Project actions for ${props.project.name}`}
      onClose={() => props.actions.onToggleProjectMenu(props.project.id)}
    >
      <Show when={canEditProject(props.project)}>
        <MenuItem
          icon={<Pencil size={16} />}
          label={t('edit')}
          onChoose={() => props.actions.onEditProject(props.project)}
        />
      </Show>
      <Show when={canArchiveProject(props.project)}>
        <MenuItem
          icon={<Archive size={16} />}
          label={t('archive')}
          onChoose={() => props.actions.onArchiveProject(props.project)}
        />
      </Show>
      <Show when={canRestoreProject(props.project)}>
        <MenuItem
          icon={<RotateCcw size={16} />}
          label={t('restore')}
          onChoose={() => props.actions.onRestoreProject(props.project)}
        />
      </Show>
      <Show when={canDestroyProject(props.project)}>
        <MenuItem
          icon={<Trash size={16} />}
          label={t('destroy')}
          class="danger"
          onChoose={() => props.actions.onDestroyProject(props.project)}
        />
      </Show>
      <Show when={canLeaveProject(props.project)}>
        <MenuItem
          icon={<LogOut size={16} />}
          label={t('leaveProject')}
          class="danger"
          onChoose={() => props.actions.onLeaveProject(props.project)}
        />
      </Show>
    </FloatingMenu>
  )
}
