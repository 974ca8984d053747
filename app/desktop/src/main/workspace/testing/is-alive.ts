import { spawnSync } from 'node:child_process'

/** True if a process is running. An exited process stays in the system's list until its parent has read the exit
 * code. */
export const isAlive = (pid: string | number): boolean =>
  /^[^Z]/.test(spawnSync('ps', ['-o', 'stat=', '-p', `${pid}`], { encoding: 'utf8' }).stdout)
