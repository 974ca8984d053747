// How a start knows that whoever listens at a port is the service of its own data folder: it must be able to read a key
// there, which other accounts of the machine cannot.
import { createHmac, randomBytes } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const keyBytes = 32
const keyPath = (dataFolder: string) => join(dataFolder, 'key')

function readKey(dataFolder: string): Buffer {
  const key = readFileSync(keyPath(dataFolder))
  // A kill may have left half of it, which could be guessed.
  if (key.length !== keyBytes) throw new Error('The key of the data folder is not whole.')
  return key
}

/** Only for the service that has the folder to itself. */
export function ensureKey(dataFolder: string): void {
  try {
    readKey(dataFolder)
  } catch {
    writeFileSync(keyPath(dataFolder), randomBytes(keyBytes), { mode: 0o600 })
  }
}

/** The answer to a random question. It covers the port, or a stranger could pass the question on to the service. */
export const proveIdentity = (dataFolder: string, port: number, question: string): string =>
  createHmac('sha256', readKey(dataFolder)).update(`${port} ${question}`).digest('hex')
