import type { TurnWork } from '@quillmere/domain/work-records'
import { getBridge } from '../lib/bridge.ts'
import { takeWork, works } from '../lib/work.ts'

/** The main process's own records of the turns that run, and of those whose end nobody has taken over. They tell a page
 * that was loaded in the middle of a turn all that it needs. */
export const turnWorks = (): TurnWork[] => works().filter((work): work is TurnWork => work.kind === 'turn')

/** Everything that a turn leaves is where it belongs. */
export function takeTurn(promptId: string): void {
  for (const work of turnWorks()) if (work.promptId === promptId) takeWork(work.id)
}

/** For a page that has missed a piece of an answer. */
export async function readAnswerSoFar(promptId: string): Promise<string | undefined> {
  const all = (await getBridge()?.work.list()) ?? []
  return all.find((work): work is TurnWork => work.kind === 'turn' && work.promptId === promptId)?.text
}
