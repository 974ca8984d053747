import type { QuickMessageWorkspace } from '@quillmere/domain/cloud-records'
import type {
  TaskWorkspaceBinding,
  WorkspaceImageFile,
  WorkspaceTextFile,
} from '@quillmere/domain/workspace-records'
import { createEffect, createMemo, createSignal, on } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { useEscapeClose } from '../ui/escape.ts'
import { createWorkspaceFilePreview } from '../workspace/screen/file-preview.ts'
import type { QuickMessageController } from './controller.ts'

export const isPreviewableImageFile = (path: string): boolean => /\.(png|jpe?g|webp|gif)$/i.test(path)

/** The files of the open chat's folder. Only local folders can be looked into. */
export function createQuickMessageFiles(chats: QuickMessageController) {
  const [isWanted, setWanted] = createSignal(false)
  const ownFolder = createOwnFolder(chats)
  const isLocal = () => chats.activeWorkspace().kind === 'local'
  const folder = createMemo(() => localFolder(chats.activeWorkspace()) || (isLocal() ? ownFolder() : ''))
  const binding = createMemo(() =>
    folder() ? quickMessageLocalFilesBinding(folder(), chats.activeConversationId()) : undefined,
  )
  const preview = createWorkspaceFilePreview<WorkspaceImageFile | WorkspaceTextFile>(
    binding,
    (workspace, file) =>
      isPreviewableImageFile(file.filePath) ? workspace.readImageFile(file) : workspace.readTextFile(file),
  )
  const isOpen = () => isWanted() && isLocal()
  function close(): void {
    preview.close()
    setWanted(false)
  }
  createEffect(
    on(
      isLocal,
      (local) => {
        if (!local) close()
      },
      { defer: true },
    ),
  )
  useEscapeClose(isOpen, close)

  return {
    isLocal,
    isOpen,
    ownFolder,
    binding,
    preview,
    toggle: () => (isOpen() ? close() : setWanted(true)),
  }
}

const localFolder = (workspace: QuickMessageWorkspace) => (workspace.kind === 'local' && workspace.path) || ''

/** The folder in which a chat works that names none. */
function createOwnFolder({ userId, activeConversationId, activeWorkspace }: QuickMessageController) {
  const [folders, setFolders] = createSignal<Readonly<Record<string, string>>>({})
  createEffect(() => {
    const conversationId = activeConversationId()
    const workspace = activeWorkspace()
    if (!conversationId || workspace.kind !== 'local' || workspace.path || folders()[conversationId]) return
    getBridge()
      ?.agent.getQuickMessageWorkspacePath({ userId, conversationId })
      .then(({ ok, path }) => {
        if (ok && path) setFolders((known) => ({ ...known, [conversationId]: path }))
      })
      // The panel says that the directory is not ready.
      .catch(() => {})
  })
  return () => folders()[activeConversationId()] ?? ''
}

/** Lets the panel of a task's files show a chat's folder. */
const quickMessageLocalFilesBinding = (path: string, conversationId: string): TaskWorkspaceBinding => ({
  taskId: `quick-message:${conversationId || 'draft'}`,
  projectId: 'quick-message',
  workflowId: 'quick-message',
  setupMode: 'git-worktree',
  location: { kind: 'local' },
  repoPath: path,
  worktreePath: path,
  workingBranch: '',
  baseBranch: '',
  gitStorePath: '',
  setupStatus: 'ready',
  model: '',
  thinkingLevel: '',
  permissionMode: 'full-access',
  codexStatus: 'idle',
  updatedAt: new Date().toISOString(),
})

export type QuickMessageFiles = ReturnType<typeof createQuickMessageFiles>
