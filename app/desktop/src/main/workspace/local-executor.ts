import {
  access,
  appendFile,
  lstat,
  mkdir,
  readdir,
  readFile,
  rename,
  rm,
  rmdir,
  writeFile,
} from 'node:fs/promises'
import { dirname, join, posix, resolve } from 'node:path'
import { retryTransient } from '../shell/write-file.ts'
import { workspaceExecutorProcessEnv } from './child-env.ts'
import { sortedDirectories, type WorkspaceExecutor } from './executor-interface.ts'
import { run } from './process.ts'

const missing = (error: unknown) =>
  ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')

const isThere = (path: string) =>
  access(path).then(
    () => true,
    (error) => {
      if (missing(error)) return false
      throw error
    },
  )

export const localExecutor: WorkspaceExecutor = {
  location: { kind: 'local' },
  exec: async ({ command, args = [], ...options }) =>
    run(command, args, { ...options, env: await workspaceExecutorProcessEnv() }),
  isThere,
  mkdir: async (path) => {
    await mkdir(path, { recursive: true })
  },
  async readTextFile(path) {
    if (!(await lstat(path)).isFile()) throw new Error(`${path} is no plain file.`)
    return readFile(path, 'utf8')
  },
  writeTextFile: (path, contents) => writeFile(path, contents),
  async createMissing(root, { folders = [], files }) {
    const createdPaths: string[] = []
    const makeFolders = async (path: string) => {
      let folder = ''
      for (const part of path.split('/').filter((part) => part && part !== '.')) {
        folder = folder ? `${folder}/${part}` : part
        const entry = await lstat(join(root, folder)).catch((error) => {
          if (!missing(error)) throw error
        })
        if (entry?.isSymbolicLink()) return false
        if (entry) continue
        await mkdir(join(root, folder), { recursive: true })
        createdPaths.push(folder)
      }
      return true
    }
    for (const folder of folders) await makeFolders(folder)
    for (const { path, contents, unless = [] } of files) {
      const others = await Promise.all(unless.map((other) => isThere(join(root, other))))
      if (others.includes(true) || !(await makeFolders(posix.dirname(path)))) continue
      try {
        await writeFile(join(root, path), contents, { flag: 'wx' })
        createdPaths.push(path)
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      }
    }
    return createdPaths
  },
  async addLine(path, line) {
    await mkdir(dirname(path), { recursive: true })
    const text = await readFile(path, 'utf8').catch((error) => {
      if (missing(error)) return ''
      throw error
    })
    if (text.split('\n').some((other) => other.trim() === line)) return
    await appendFile(path, `${text && !text.endsWith('\n') ? '\n' : ''}${line}\n`)
  },
  async listDirectories(path) {
    const entries = await readdir(path, { withFileTypes: true })
    return sortedDirectories(
      entries.filter((entry) => entry.isDirectory()).map(({ name }) => ({ name, path: resolve(path, name) })),
    )
  },
  async move(from, to) {
    if (await isThere(to)) throw new Error(`${to} exists already.`)
    await retryTransient(() => rename(from, to))
  },
  async moveOverEmpty(from, to) {
    const error = await retryTransient(() => rmdir(to)).catch((error) => error)
    if (!error || missing(error)) return retryTransient(() => rename(from, to))
    // On Windows, a folder cannot be replaced while a terminal is open in it. If the folder is still empty, move the
    // files into it one by one.
    if (error.code !== 'EBUSY' || (await readdir(to)).length > 0) throw error
    // Move `.git` last. If the application is closed before that, the next set-up finds a folder without `.git`, and
    // writes the missing files.
    const names = (await readdir(from)).filter((name) => name !== '.git')
    for (const name of [...names, '.git'])
      await retryTransient(() => rename(join(from, name), join(to, name)))
    await rmdir(from)
  },
  remove: (path) => rm(path, { recursive: true, force: true, maxRetries: 3 }),
}
