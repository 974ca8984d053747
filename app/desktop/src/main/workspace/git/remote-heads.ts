import { outputLines } from './refs.ts'

/** Git arguments that ask a remote for its branches and its default branch. A local clone knows only the default branch
 * at the time when it was cloned. */
export const remoteHeadsArgs = (remote: string) => [
  'ls-remote',
  '--symref',
  '--',
  remote,
  'HEAD',
  'refs/heads/*',
]

export interface RemoteHeads {
  branches: string[]
  /** Undefined if the remote reports no default branch. */
  defaultBranch?: string
}

export const parseRemoteHeads = (output: string): RemoteHeads => ({
  branches: outputLines(output).flatMap((line) => /^\w+\trefs\/heads\/(.+)$/.exec(line)?.[1] ?? []),
  defaultBranch: /^ref: refs\/heads\/(.+)\tHEAD$/m.exec(output)?.[1],
})
