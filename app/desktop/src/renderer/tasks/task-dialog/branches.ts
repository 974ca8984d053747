import type { Task } from '@quillmere/domain/cloud-records'
import { type Accessor, createSignal } from 'solid-js'
import { t } from '../../text/t.ts'
import {
  branchValueForTask,
  defaultTaskTrackingBranch,
  normalizeTaskTrackingBranch,
} from '../dialog-rules.ts'

/** The three branches of a task: where it starts, where it works, and what it is pushed to. */
export function createBranchChoice(task: Task | undefined, availableBranches: Accessor<readonly string[]>) {
  const [workingBranch, setWorkingBranch] = createSignal(
    task?.workingBranch ?? `task/draft-${Date.now().toString(36)}`,
  )
  const [chosenSource, setSourceBranch] = createSignal('')
  const sourceBranch = () =>
    chosenSource() ||
    (task ? branchValueForTask(task, availableBranches()) : startingBranch(availableBranches()))

  const defaultTracking = () => orElse(() => defaultTaskTrackingBranch(workingBranch()), '')
  /** Only one of another name; without it the branch follows the working branch. */
  const [otherTracking, setOtherTracking] = createSignal('')
  const trackingBranch = () => otherTracking() || defaultTracking()
  const isCustom = () => Boolean(otherTracking() && defaultTracking())
  /** A name that no branch can have stays as it was typed. */
  function setTrackingBranch(name: string): void {
    const branch = orElse(() => normalizeTaskTrackingBranch(name, workingBranch()), name.trim())
    setOtherTracking(branch === defaultTracking() ? '' : branch)
  }
  setTrackingBranch(task?.trackingBranch ?? '')

  return {
    workingBranch,
    setWorkingBranch,
    sourceBranch,
    setSourceBranch,
    trackingBranch,
    setTrackingBranch,
    isCustom,
    trackingBranchHint(): string {
      const branch = trackingBranch()
      if (!branch) return t('trackingBranchAutoHint')
      const missing = availableBranches().includes(branch) ? '' : t('trackingBranchMissingHint', { branch })
      if (isCustom()) return [t('trackingBranchCustomWarning', { branch }), missing].filter(Boolean).join(' ')
      return missing || t('trackingBranchHint')
    },
    /** Fails for a name that no branch can have. */
    values: () => ({
      sourceBranch: sourceBranch(),
      workingBranch: workingBranch().trim() || undefined,
      trackingBranch: normalizeTaskTrackingBranch(trackingBranch(), workingBranch()) || undefined,
    }),
  }
}

const startingBranch = (branches: readonly string[]) =>
  branches.includes('origin/main') ? 'origin/main' : branches[0]!

function orElse(name: () => string, fallback: string): string {
  try {
    return name()
  } catch {
    return fallback
  }
}
