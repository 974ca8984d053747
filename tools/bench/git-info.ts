// Measures how long the application takes to read the Git state of a task's worktree, compared with the minimum: three
// Git commands, run one after another.
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { getTaskGitInfo } from '../../app/desktop/src/main/workspace/git/info.ts'
import { fillRepository, size } from './setup.ts'

export async function measure({ short }: { short: boolean }) {
  const folder = mkdtempSync(join(tmpdir(), 'quillmere-bench-'))
  try {
    const origin = join(folder, 'app.git')
    await fillRepository(origin, short ? { files: 200, commits: 20 } : size)
    const checkout = join(folder, 'checkout')
    const git = (...args: string[]) => execFileSync('git', args, { cwd: checkout, stdio: 'pipe' })
    execFileSync('git', ['clone', '-q', '-b', 'main', origin, checkout])
    git('reset', '-q', '--hard', 'HEAD~10')
    for (let index = 0; index < 50; index++) {
      writeFileSync(join(checkout, `src/${index}/0/file-${index}.ts`), 'changed\n')
      writeFileSync(join(checkout, `src/${index}/new.ts`), 'new\n'.repeat(100))
    }

    const bare = () => {
      git('status')
      git('diff', '--numstat')
      git('rev-list', '--count', 'origin/main...HEAD')
    }
    const taskBinding = { worktreePath: checkout, baseBranch: 'main' } as TaskWorkspaceBinding
    const ours = async () => {
      const info = await getTaskGitInfo({ taskBinding })
      if (info.changedFiles.length !== 100 || info.behind !== 10) throw new Error('wrong answer')
    }
    const times = { ours: [] as number[], reference: [] as number[] }
    for (let round = 0; round < (short ? 1 : 31); round++)
      for (const [list, work] of [[times.reference, bare] as const, [times.ours, ours] as const]) {
        const start = performance.now()
        await work()
        list.push(performance.now() - start)
      }
    const median = (list: number[]) => list.sort((a, b) => a - b)[list.length >> 1]!
    const name = 'Git info of a worktree, against status, diff and rev-list alone'
    return [{ name, ours: median(times.ours), reference: median(times.reference), unit: 'ms' }]
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}
