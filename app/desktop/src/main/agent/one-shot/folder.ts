import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { quillmereRuntimePath } from '../../shell/home.ts'

/** Returns a folder below Quillmere's data folder, as the working directory of an agent that needs no files. Creates
 * the folder if it's missing. */
export async function runtimeFolder(name: string): Promise<string> {
  const path = join(quillmereRuntimePath(), name)
  await mkdir(path, { recursive: true })
  return path
}
