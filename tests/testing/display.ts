import { spawn } from 'node:child_process'
import { once } from 'node:events'

/** Starts a virtual display that is large enough for a window of full size. */
export async function openDisplay() {
  const server = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1600x1000x24'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const [number] = await once(server.stdout, 'data')
  return { name: `:${String(number).trim()}`, close: () => server.kill() }
}
