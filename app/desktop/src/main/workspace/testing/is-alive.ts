import { spawnSync } from 'node:child_process'

/** A process that has ended can stand in the system's list until somebody asks how. */
export const isAlive = (pid: string | number): boolean =>
  /^[^Z]/.test(spawnSync('ps', ['-o', 'stat=', '-p', `${pid}`], { encoding: 'utf8' }).stdout)
