import type { AuthSession } from '@quillmere/domain/cloud-records'
import { createSignal, onCleanup, untrack } from 'solid-js'
import { openUserConversations, SAVE_DEBOUNCE_MS, type UserConversations } from './user-conversations.ts'

const SAVED_LABEL_MS = 1400

/** Keeps the conversations of whoever is signed in open, and tells for a moment that they were saved. */
export function createSignedInConversations(authSession: () => AuthSession | null | undefined) {
  /** Those of a user who has left stay here until they are on disk: the user may be back before that. */
  const byUser = new Map<string, UserConversations>()
  const [opened, setOpened] = createSignal<UserConversations>()
  const [savedVisible, setSavedVisible] = createSignal(false)
  let savedTimer: ReturnType<typeof setTimeout> | undefined
  let hideTimer: ReturnType<typeof setTimeout> | undefined

  /** For readers: never those of another user, whoever notices the new session first. */
  function shown(): UserConversations | undefined {
    const conversations = opened()
    return conversations && conversations.userId === authSession()?.user.id ? conversations : undefined
  }

  /** For changes. Nothing while nobody is signed in. */
  const current = () =>
    untrack(() => {
      const userId = authSession()?.user.id
      if (opened()?.userId !== userId) {
        close()
        if (userId) open(userId)
      }
      return opened()
    })

  function open(userId: string): void {
    const conversations = byUser.get(userId) ?? openUserConversations(userId)
    byUser.set(userId, conversations)
    setOpened(conversations)
  }

  function close(): void {
    const conversations = untrack(opened)
    clearTimeout(savedTimer)
    hideSavedLabel()
    setOpened(undefined)
    if (!conversations) return
    conversations.close()
    void conversations.save().then((saved) => {
      if (saved && untrack(opened) !== conversations) byUser.delete(conversations.userId)
    })
  }

  function showSavedLabel(): void {
    setSavedVisible(true)
    clearTimeout(hideTimer)
    hideTimer = setTimeout(hideSavedLabel, SAVED_LABEL_MS)
  }
  function hideSavedLabel(): void {
    clearTimeout(hideTimer)
    setSavedVisible(false)
  }
  function showSavedLabelWhenSaved(conversations: UserConversations): void {
    clearTimeout(savedTimer)
    savedTimer = setTimeout(async () => {
      if ((await conversations.save()) && untrack(shown) === conversations) showSavedLabel()
    }, SAVE_DEBOUNCE_MS)
  }

  onCleanup(close)

  return { shown, current, close, savedVisible, showSavedLabel, showSavedLabelWhenSaved }
}
