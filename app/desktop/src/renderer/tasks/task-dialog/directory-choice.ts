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

/** The directory that the user gives on one machine, and what was found in it. What was found counts for the path
 * that stands in the field, and no longer. */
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
    /** Ends when it is known what is in the directory; looks only unless that has been done, or is being done. */
    async check(): Promise<void> {
      if (!detecting() && !detection()?.ok) looking = detect()
      // What was given meanwhile is being looked into by another call.
      for (let seen: typeof looking | undefined; seen !== looking; await seen) seen = looking
    },
    /** The user goes into the field. An answer would change the text under the selection, and what is typed next would
     * join it. Leaving the field asks again. */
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
