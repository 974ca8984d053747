import type { ProjectMember } from '@quillmere/domain/cloud-records'
import { type Accessor, createMemo, createSignal } from 'solid-js'
import type { MemberLookupResult } from '../../cloud/projects.ts'
import { messageOf } from '../../lib/log.ts'
import { t } from '../../text/t.ts'
import { isSameEmail, normalizeMemberId, validateMemberId } from './rules.ts'

export interface MemberEntry {
  email: string
  /** True if somebody has registered with this email address. */
  registered: boolean
  /** True until the cloud has said whether the email address is registered. */
  checking: boolean
  lookupError?: string
}

/** Manages the members in the project dialog: the project's stored members, plus those that the user adds, minus
 * those that the user removes. If the stored members change while the dialog is open, the list follows. */
export function createMemberEntries(
  stored: Accessor<readonly ProjectMember[]>,
  lookup: (email: string) => Promise<MemberLookupResult>,
) {
  const [draft, setDraft] = createSignal('')
  const [error, setError] = createSignal('')
  const [added, setAdded] = createSignal<readonly MemberEntry[]>([])
  const [removed, setRemoved] = createSignal<readonly string[]>([])

  const kept = createMemo(() =>
    stored()
      .filter(({ email }) => !removed().includes(email))
      .map(({ email, userId }): MemberEntry => ({ email, registered: Boolean(userId), checking: false })),
  )
  const entries = createMemo(() => [
    ...kept(),
    ...added().filter((entry) => !kept().some(({ email }) => isSameEmail(email, entry.email))),
  ])
  const emails = () => entries().map(({ email }) => email)

  async function check(email: string): Promise<void> {
    const answer: Partial<MemberEntry> = await lookup(email).catch((error) => ({
      lookupError: messageOf(error) || t('memberLookupFailed'),
    }))
    const checked = { email, registered: false, ...answer, checking: false }
    setAdded((all) => all.map((entry) => (entry.email === email ? checked : entry)))
  }

  return {
    draft,
    error,
    entries,
    emails,
    type(text: string): void {
      setDraft(text)
      setError('')
    },
    /** Adds the typed email address to the list, then asks the cloud whether it is registered. Returns false if the
     * address is invalid. */
    add(): boolean {
      const refusal = validateMemberId(draft(), emails())
      setError(refusal)
      if (refusal) return false
      const email = normalizeMemberId(draft())
      setAdded((all) => [...all, { email, registered: false, checking: true }])
      setDraft('')
      void check(email)
      return true
    },
    remove(email: string): void {
      setAdded((all) => all.filter((entry) => entry.email !== email))
      setRemoved((all) => [...all, email])
    },
  }
}

export type MemberEntries = ReturnType<typeof createMemberEntries>
