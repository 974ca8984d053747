// What `quillmere-remote-exec` and the application say to each other.

/** One line of JSON begins a connection. */
export interface RemoteExecRequest {
  token: string
  /** Absent for the folder of the session. */
  cwd?: string
  /** A program with its arguments, or a line for the user's shell. */
  command: string[] | string
  /** For the command's standard input, as `printf %b` takes it between single quotes: that is in every shell. */
  input: string
}

/** The answer: output as it comes, and at the end the exit code. Each part stands behind its kind and length. */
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
