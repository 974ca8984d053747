/** A turn with "Auto Permission" must not leave settings in its repository that let Git run programs for it. */
import { guardSettings, takeOutForeignPrograms } from '../../workspace/git/foreign-programs.ts'
import type { AgentRuntimeSession, SessionInput } from '../types.ts'

const releases = new Map<AgentRuntimeSession, () => Promise<void>>()
/** Settings that were taken out and that nobody has been told of, by worktree. */
const untold = new Map<string, string[]>()

/** Until the turn and all that it has left running have ended. */
export async function guardTurn(
  session: AgentRuntimeSession,
  { cwd, permissionMode, location }: SessionInput,
): Promise<void> {
  if (permissionMode === 'full-access' || location?.kind === 'ssh' || releases.has(session)) return
  const tell = (setting: string) => untold.set(cwd, [...(untold.get(cwd) ?? []), setting])
  releases.set(session, await guardSettings(cwd, { tell, end: () => session.dispose({ cancelled: true }) }))
}

export async function releaseGuard(session: AgentRuntimeSession): Promise<void> {
  const release = releases.get(session)
  releases.delete(session)
  await release?.()
}

/** Names what was taken out since the last turn, for the conversation. */
export async function tellTaken({ cwd }: SessionInput): Promise<string> {
  // Where one is stuck, the next Git command says so. The turn has its answer all the same.
  await takeOutForeignPrograms().catch(() => {})
  const taken = untold.get(cwd) ?? []
  untold.delete(cwd)
  if (taken.length === 0) return ''
  const settings = taken.map((setting) => `- \`${setting.replaceAll('`', "'")}\``).join('\n')
  return `Quillmere has removed Git settings that would have made Git run programs. If you want them, set them yourself:\n\n${settings}`
}
