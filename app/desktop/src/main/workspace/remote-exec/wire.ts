// Defines the protocol between the program `quillmere-remote-exec` and the application.

/** Request to run a command on the SSH host. Sent in JSON, as the first line of a connection. */
export interface RemoteExecRequest {
  token: string
  /** Working directory on the host. The default is the folder of the agent's task. */
  cwd?: string
  /** A program with its arguments, or a command line for the user's shell. */
  command: string[] | string
  /** Standard input of the command, escaped for `printf %b` in single quotes: the host's shell decodes it, and every
   * shell has `printf`. */
  input: string
}

/** Part of the response: output as it arrives, and at the end the exit code. Each part begins with a header that
 * contains its kind and length. */
interface Part {
  kind: (typeof kinds)[number]
  content: Buffer
}

const kinds = ['stdout', 'stderr', 'code'] as const
const HEAD_BYTES = 5

export function writePart(kind: Part['kind'], content: Buffer): Buffer {
  const head = Buffer.alloc(HEAD_BYTES)
  head.writeUInt8(kinds.indexOf(kind))
  head.writeUInt32LE(content.length, 1)
  return Buffer.concat([head, content])
}

export async function* readParts(stream: AsyncIterable<Buffer>): AsyncGenerator<Part> {
  let held = Buffer.alloc(0)
  for await (const chunk of stream) {
    held = Buffer.concat([held, chunk])
    while (held.length >= HEAD_BYTES) {
      const end = HEAD_BYTES + held.readUInt32LE(1)
      if (held.length < end) break
      yield { kind: kinds[held[0]!]!, content: held.subarray(HEAD_BYTES, end) }
      held = held.subarray(end)
    }
  }
}
