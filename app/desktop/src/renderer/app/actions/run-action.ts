import { followSignIn } from '../../cloud/account.ts'
import { saysGone } from '../../cloud/client.ts'
import { messageOf } from '../../lib/log.ts'

/** Runs what the menu of a card asks for. The column says why the last action failed, to nobody but who asked, and
 * keeps no card of a record that is no more. */
export async function runAction(
  column: { setError: (message: string) => void; drop: (id: string) => void },
  { id }: { id: string },
  failure: string,
  work: () => Promise<void>,
): Promise<void> {
  const stillSignedIn = followSignIn()
  column.setError('')
  try {
    await work()
  } catch (error) {
    if (!stillSignedIn()) return
    if (saysGone(error)) column.drop(id)
    column.setError(messageOf(error) || failure)
  }
}
