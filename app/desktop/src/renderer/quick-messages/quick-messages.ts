import { type Accessor, createEffect, createMemo, getOwner, runWithOwner } from 'solid-js'
import {
  createQuickMessageController,
  type QuickMessageController,
  type QuickMessageControllerOptions,
} from './controller.ts'

/** The chats of whoever is signed in. Those of a user who has left stay in memory: an answer may still be on its way,
 * and the user may be back before it comes. */
export function createQuickMessages(
  options: QuickMessageControllerOptions,
): Accessor<QuickMessageController | undefined> {
  const owner = getOwner()
  const byUser = new Map<string, QuickMessageController>()
  const userId = createMemo(() => options.authSession()?.user.id)
  const ofUser = createMemo(() => {
    const id = userId()
    if (!id) return
    const known = byUser.get(id) ?? runWithOwner(owner, () => createQuickMessageController(id, options))!
    byUser.set(id, known)
    return known
  })
  createEffect(() => void ofUser()?.resume())
  return ofUser
}
