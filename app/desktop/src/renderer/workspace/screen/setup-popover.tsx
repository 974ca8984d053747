import type { Project } from '@quillmere/domain/cloud-records'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { createSignal, Show } from 'solid-js'
import type { WorkspaceSetupController } from '../setup/controller.ts'
import { FloatingCard } from './floating-card.tsx'
import { PlaceDialog } from './place-dialog.tsx'
import './setup-popover.css'

interface SetupPopoverProps {
  project: Project
  setup: WorkspaceSetupController
  /** Where the task has worked until now. */
  location: WorkspaceLocation | undefined
}

/** Asks where the worktree of a task shall come from that has none, or whose repository has gone. */
export function SetupPopover(props: SetupPopoverProps) {
  const { setup } = props
  const [isChoosing, setChoosing] = createSignal(false)
  return (
    <FloatingCard
      label="Set up local workspace"
      title="Set up local workspace"
      closeLabel="Close setup"
      busy={setup.isCurrentTaskSetupRunning()}
      onClose={() => setup.setSetupOpen(false)}
    >
      <p class="message">
        Choose a normal Git checkout, or clone the project into a selected parent directory. Each task gets an
        isolated worktree under the repository.
      </p>
      <button
        type="button"
        class="card setup-choice"
        disabled={setup.isCurrentTaskSetupRunning()}
        onClick={() => void setup.setupTaskWorkspace('existing-repo')}
      >
        <strong>Use existing repository</strong>
        <span>
          Select a local Git checkout root, or any directory inside that checkout. Bare repositories are not
          accepted.
        </span>
      </button>
      <button
        type="button"
        class="card setup-choice"
        disabled={setup.isCurrentTaskSetupRunning()}
        onClick={() => void setup.setupTaskWorkspace('managed-clone')}
      >
        <strong>Create managed clone</strong>
        <span>
          Quillmere will clone the repository here using its original repo name, then create task worktrees in
          .worktrees/.
        </span>
      </button>
      <button
        type="button"
        class="card setup-choice"
        disabled={setup.isCurrentTaskSetupRunning()}
        onClick={() => setChoosing(true)}
      >
        <strong>Use an SSH host</strong>
        <span>Choose the host and a directory there, as for a new task.</span>
      </button>
      <Show when={isChoosing()}>
        <PlaceDialog
          project={props.project}
          location={props.location}
          onClose={() => setChoosing(false)}
          onChoose={(location, found) => {
            setChoosing(false)
            void setup.setupTaskAt(location, found)
          }}
        />
      </Show>
    </FloatingCard>
  )
}
