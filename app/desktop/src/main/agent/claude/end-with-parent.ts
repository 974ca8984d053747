import spawn from 'cross-spawn'
import type { LiveProcess } from '../../workspace/process.ts'

/** Shell command that ends a process group when its input is closed, unless it has received a line before. */
const watcher = 'read -r _ || kill -s TERM -- "-$0"'

/** Ends Claude Code if this application is killed. Claude Code has received its whole prompt at the start and would
 * continue to work. When we are killed, the system closes our pipes, and the watcher at the other end of one notices
 * that. On Windows, the job object that contains the process has the same effect. */
export function endWithParent({ pid, exited }: Pick<LiveProcess, 'pid' | 'exited'>): void {
  if (pid === undefined || process.platform === 'win32') return
  const { stdin } = spawn('/bin/sh', ['-c', watcher, String(pid)], {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  }).on('error', () => {})
  stdin?.on('error', () => {})
  exited.finally(() => stdin?.end('\n')).catch(() => {})
}
