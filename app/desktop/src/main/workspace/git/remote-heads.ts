import { outputLines } from './refs.ts'

/** Asks a remote for its branches and its default one. What a checkout knows of that is as old as its clone. */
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
  /** Nothing for a remote that names none. */
  defaultBranch?: string
}

export const parseRemoteHeads = (output: string): RemoteHeads => ({
  branches: outputLines(output).flatMap((line) => /^\w+\trefs\/heads\/(.+)$/.exec(line)?.[1] ?? []),
  defaultBranch: /^ref: refs\/heads\/(.+)\tHEAD$/m.exec(output)?.[1],
})
