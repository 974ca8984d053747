import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { quillmereRuntimePath } from '../../shell/home.ts'

/** Returns a folder of our own, for agents that need no files. */
export async function runtimeFolder(name: string): Promise<string> {
  const path = join(quillmereRuntimePath(), name)
  await mkdir(path, { recursive: true })
  return path
}
