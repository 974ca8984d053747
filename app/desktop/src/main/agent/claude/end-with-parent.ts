import spawn from 'cross-spawn'
import type { LiveProcess } from '../../workspace/process.ts'

/** Shell script that waits for a line on its standard input. If the input is closed without one, the script ends the
 * process group whose ID is its `$0`. */
const watcher = 'read -r _ || kill -s TERM -- "-$0"'

/** Makes sure that Claude Code ends if Quillmere is killed. Otherwise it would continue to work on its prompt, and
 * nobody would see it. The watcher script is connected to us by a pipe. If Quillmere is killed, the operating system
 * closes the pipe, and the script ends Claude Code. On Windows this isn't needed: the process belongs to a job object,
 * which ends it. */
export function endWithParent({ pid, exited }: Pick<LiveProcess, 'pid' | 'exited'>): void {
  if (pid === undefined || process.platform === 'win32') return
  const { stdin } = spawn('/bin/sh', ['-c', watcher, String(pid)], {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  }).on('error', () => {})
  stdin?.on('error', () => {})
  exited.finally(() => stdin?.end('\n')).catch(() => {})
}
