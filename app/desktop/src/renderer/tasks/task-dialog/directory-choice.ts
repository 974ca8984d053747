import { createStaleGuard } from '@quillmere/domain/concurrency'
import type { DirectoryDetectionResult, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { type Accessor, batch, createSignal } from 'solid-js'
import { getBridge } from '../../lib/bridge.ts'
import { messageOf } from '../../lib/log.ts'
import { unquotedPath } from '../../lib/path-parts.ts'
import { t } from '../../text/t.ts'

interface DirectoryChoiceOptions {
  start: string
  location: Accessor<WorkspaceLocation>
  project: Accessor<{ repositoryUrl: string; projectName: string }>
}

/** Manages the field for a task's directory on one machine, and checks the directory. When the user changes the path,
 * the result of the last check is discarded. */
export function createDirectoryChoice({ start, location, project }: DirectoryChoiceOptions) {
  const [path, setPath] = createSignal(start)
  const [detection, setDetection] = createSignal<DirectoryDetectionResult>()
  const [detecting, setDetecting] = createSignal(false)
  const staleGuard = createStaleGuard()
  let looking = Promise.resolve()

  function forget(): void {
    staleGuard.cancel()
    batch(() => {
      setDetecting(false)
      setDetection()
    })
  }

  async function find(path: string): Promise<DirectoryDetectionResult> {
    const failed = (error: string) => ({ ok: false, path, error })
    const chosen = location()
    if (chosen.kind === 'ssh' && !chosen.target) return failed(t('sshTargetRequired'))
    try {
      const found = await getBridge()?.workspace.detectDirectory({ location: chosen, path, ...project() })
      return found ?? failed('')
    } catch (error) {
      return failed(messageOf(error))
    }
  }

  async function detect(): Promise<void> {
    forget()
    const requestedPath = path().trim()
    if (!requestedPath) return
    const isNewest = staleGuard.begin()
    setDetecting(true)
    const found = await find(requestedPath)
    if (!isNewest()) return
    batch(() => {
      setDetecting(false)
      setDetection(found)
      if (found.ok) setPath(found.path)
    })
  }

  return {
    path,
    detection,
    detecting,
    forget,
    /** Checks the directory, unless it has been checked successfully or is being checked. Resolves when the result is
     * known. */
    async check(): Promise<void> {
      if (!detecting() && !detection()?.ok) looking = detect()
      // If the path changes during the check, a new check starts. Wait for that one as well.
      for (let seen: typeof looking | undefined; seen !== looking; await seen) seen = looking
    },
    /** Call this when the field gets the focus. It cancels a running check, because the check's result would replace
     * the path while the user is typing. When the field loses the focus, the directory is checked again. */
    enter(): void {
      if (detecting()) forget()
    },
    set(next: string): void {
      forget()
      setPath(unquotedPath(next))
    },
  }
}

export type DirectoryChoice = ReturnType<typeof createDirectoryChoice>
