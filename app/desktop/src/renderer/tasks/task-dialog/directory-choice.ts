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

/** The directory that the user enters for one machine, and the result of checking it. The result is discarded when the
 * path changes. */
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
    const asked = path().trim()
    if (!asked) return
    const isNewest = staleGuard.begin()
    setDetecting(true)
    const found = await find(asked)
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
    /** Checks the directory, unless that was already done or is in progress. Resolves when the result is known. */
    async check(): Promise<void> {
      if (!detecting() && !detection()?.ok) looking = detect()
      // If the path has changed in the meantime, wait for the check of the new one, too.
      for (let seen: typeof looking | undefined; seen !== looking; await seen) seen = looking
    },
    /** Called when the user focuses the field. Cancels a running check, because its result would replace the text while
     * the user is typing. A new check starts when the field loses the focus. */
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
