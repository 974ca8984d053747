import { spawnSync } from 'node:child_process'

/** True if a process is running. A process that has exited stays in the output of `ps` as a zombie ("Z") until its
 * parent has read the exit code. */
export const isAlive = (pid: string | number): boolean =>
  /^[^Z]/.test(spawnSync('ps', ['-o', 'stat=', '-p', `${pid}`], { encoding: 'utf8' }).stdout)
