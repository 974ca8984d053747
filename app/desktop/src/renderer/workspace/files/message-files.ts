import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { type Accessor, createMemo, untrack } from 'solid-js'
import type { MessageFiles } from '../../conversation/message-files.ts'
import { getBridge } from '../../lib/bridge.ts'

/** Lets the messages of a conversation show images and open files from the agent's worktree. */
export function createMessageFiles(
  binding: Accessor<TaskWorkspaceBinding | undefined>,
  open: (path: string) => void,
): Accessor<MessageFiles | undefined> {
  const files: MessageFiles = {
    open,
    async readImage(filePath) {
      const [taskBinding, bridge] = [untrack(binding), getBridge()]
      if (!taskBinding || !bridge) return
      const image = await bridge.workspace.readImageFile({ taskBinding, filePath }).catch(() => undefined)
      return image?.ok ? image.dataUrl : undefined
    },
  }
  return createMemo(() => (binding() ? files : undefined))
}
