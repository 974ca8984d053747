import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { quillmereRuntimePath } from '../../shell/home.ts'

/** A folder of our own for agents that have nothing to look at. */
export async function runtimeFolder(name: string): Promise<string> {
  const path = join(quillmereRuntimePath(), name)
  await mkdir(path, { recursive: true })
  return path
}
