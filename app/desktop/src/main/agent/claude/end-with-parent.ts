import spawn from 'cross-spawn'
import type { LiveProcess } from '../../workspace/process.ts'

/** Ends a process group, unless a line comes before the input closes. */
const watcher = 'read -r _ || kill -s TERM -- "-$0"'

/** Claude Code has its whole prompt from the start and would work on when we are killed. The system closes our pipes
 * then, and the watcher at the end of one notices. On Windows the job that holds it does the same. */
export function endWithParent({ pid, exited }: Pick<LiveProcess, 'pid' | 'exited'>): void {
  if (pid === undefined || process.platform === 'win32') return
  const { stdin } = spawn('/bin/sh', ['-c', watcher, String(pid)], {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  }).on('error', () => {})
  stdin?.on('error', () => {})
  exited.finally(() => stdin?.end('\n')).catch(() => {})
}
