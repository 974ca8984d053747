import { outputLines } from './refs.ts'

/** Git arguments that ask a remote for its branches and its default branch. What a checkout knows of the default branch
 * dates from its clone. */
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
  /** Undefined if the remote names none. */
  defaultBranch?: string
}

export const parseRemoteHeads = (output: string): RemoteHeads => ({
  branches: outputLines(output).flatMap((line) => /^\w+\trefs\/heads\/(.+)$/.exec(line)?.[1] ?? []),
  defaultBranch: /^ref: refs\/heads\/(.+)\tHEAD$/m.exec(output)?.[1],
})
