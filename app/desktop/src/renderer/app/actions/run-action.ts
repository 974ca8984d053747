import { followSignIn } from '../../cloud/account.ts'
import { messageOf } from '../../lib/log.ts'

/** Runs what the menu of a card asks for. The column says why the last action failed, to nobody but who asked. */
export async function runAction(
  column: { setError: (message: string) => void },
  failure: string,
  work: () => Promise<void>,
): Promise<void> {
  const stillSignedIn = followSignIn()
  column.setError('')
  try {
    await work()
  } catch (error) {
    if (stillSignedIn()) column.setError(messageOf(error) || failure)
  }
}
