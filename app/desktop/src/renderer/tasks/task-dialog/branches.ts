import type { Task } from '@quillmere/domain/cloud-records'
import { assertWorkingBranch } from '@quillmere/domain/origin-branch'
import { type Accessor, createSignal } from 'solid-js'
import { t } from '../../text/t.ts'
import { createEdited } from '../../ui/edited.ts'
import {
  branchValueForTask,
  defaultTaskTrackingBranch,
  normalizeTaskTrackingBranch,
} from '../dialog-rules.ts'

/** Manages the three branches of a task: where it starts, where it works, and where it is pushed to. */
export function createBranchChoice(
  task: Accessor<Task | undefined>,
  availableBranches: Accessor<readonly string[]>,
) {
  const draft = `task/draft-${Date.now().toString(36)}`
  const [workingBranch, setWorkingBranch] = createEdited(() => task()?.workingBranch ?? draft)
  const [chosenSource, setSourceBranch] = createSignal('')
  const sourceBranch = () => {
    const edited = task()
    return (
      chosenSource() ||
      // The list begins with the remote's default branch.
      (edited ? branchValueForTask(edited, availableBranches()) : availableBranches()[0]!)
    )
  }

  const defaultTracking = () => orElse(() => defaultTaskTrackingBranch(workingBranch()), '')
  /** Set only if the tracking branch has another name than the working branch. Otherwise it follows the working
   * branch. */
  const [otherTracking, setOtherTracking] = createEdited(() => {
    const { trackingBranch = '', workingBranch = '' } = task() ?? {}
    return otherThanWorking(trackingBranch, workingBranch)
  })
  const trackingBranch = () => otherTracking() || defaultTracking()
  const isCustom = () => Boolean(defaultTracking()) && trackingBranch() !== defaultTracking()
  /** True if the remote already has a branch with the name of the new working branch. */
  const isTaken = () =>
    !task() && defaultTracking() !== sourceBranch() && availableBranches().includes(defaultTracking())

  return {
    workingBranch,
    setWorkingBranch,
    sourceBranch,
    setSourceBranch,
    trackingBranch,
    setTrackingBranch: (name: string) => setOtherTracking(otherThanWorking(name, workingBranch())),
    needsCare: () => isCustom() || isTaken(),
    trackingBranchHint(): string {
      const branch = trackingBranch()
      if (!branch) return t('trackingBranchAutoHint')
      if (isTaken()) return t('workingBranchTakenHint', { branch: defaultTracking() })
      const missing = availableBranches().includes(branch) ? '' : t('trackingBranchMissingHint', { branch })
      if (isCustom()) return [t('trackingBranchCustomWarning', { branch }), missing].filter(Boolean).join(' ')
      return missing || t('trackingBranchHint')
    },
    /** Returns the branches to save. Those that the user has not edited stay as the task has them. Throws if a name is
     * not valid. */
    values() {
      const branch = workingBranch().trim()
      if (branch) assertWorkingBranch(branch)
      const tracking = normalizeTaskTrackingBranch(trackingBranch(), branch)
      const follows = task() && !task()?.trackingBranch && !isCustom()
      return {
        sourceBranch: chosenSource() || task()?.sourceBranch || sourceBranch(),
        workingBranch: branch || undefined,
        trackingBranch: (follows ? '' : tracking) || undefined,
      }
    },
  }
}

/** Returns an empty string if `name` is the remote branch of the working branch. An invalid name is returned as it was
 * typed. */
function otherThanWorking(name: string, workingBranch: string): string {
  const branch = orElse(() => normalizeTaskTrackingBranch(name, workingBranch), name.trim())
  return branch === orElse(() => defaultTaskTrackingBranch(workingBranch), '') ? '' : branch
}

function orElse(name: () => string, fallback: string): string {
  try {
    return name()
  } catch {
    return fallback
  }
}
