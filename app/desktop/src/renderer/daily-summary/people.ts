import type { ProjectMember, Task, TaskTodo } from '@quillmere/domain/cloud-records'
import type { GitCommitRecord } from '@quillmere/domain/workspace-records'
import type {
  CurrentUser,
  DailySummaryMember,
  DailySummaryProject,
  DailySummaryTaskSignal,
  MemberWorkSummary,
} from './records.ts'

/** The people of a project are its members, the owners of its tasks and todos, and the authors of its commits. These
 * functions find out which of them are the same person. The id of an author who is not a member begins with
 * `COMMIT_AUTHOR`. */

const COMMIT_AUTHOR = 'commit:'

interface Known {
  userId?: string
  name?: string
  email?: string
  initials?: string
}

function createPerson({ userId, name, email = '', initials }: Known, unknown = 'Unknown member') {
  const shown = name?.trim() || email || unknown
  return { id: userId || email || shown, name: shown, email, initials: initials || initialsFromName(shown) }
}

export const normalizeProjectMember = ({ userId, displayName, email }: ProjectMember): DailySummaryMember =>
  createPerson({ userId, name: displayName, email })

export const normalizeTaskOwner = (task: Task): DailySummaryMember =>
  createPerson({
    userId: task.ownerUserId,
    name: task.owner,
    email: task.ownerEmail,
    initials: task.ownerInitials,
  })

export const normalizeTodoOwner = (todo: TaskTodo): DailySummaryMember =>
  createPerson({ userId: todo.ownerUserId, name: todo.ownerName, email: todo.ownerEmail })

export const normalizeCurrentUser = ({ id, name, email }: CurrentUser): DailySummaryMember =>
  createPerson({ userId: id, name, email }, 'Me')

export function normalizeCommitAuthor({ authorName, authorEmail }: GitCommitRecord): DailySummaryMember {
  const email = authorEmail.trim()
  const person = createPerson({ name: authorName, email }, 'Unknown author')
  return { ...person, id: COMMIT_AUTHOR + (email || person.name).toLowerCase() }
}

function initialsFromName(name: string): string {
  const words = name.trim().split(/\s+/).slice(0, 2)
  return (
    words
      .map((word) => [...word][0] ?? '')
      .join('')
      .toUpperCase() || 'ME'
  )
}

/** Returns the people without duplicates. Entries with the same id or e-mail address are the same person. The author
 * of a commit is also left out if exactly one earlier person in the list has the same name. */
export function mergeMembers(members: readonly DailySummaryMember[]): DailySummaryMember[] {
  const kept = new Map<string, DailySummaryMember>()
  const emails = new Set<string>()
  for (const member of members) {
    const email = emailKey(member.email)
    if (emails.has(email) || (isCommitAuthor(member) && findByUniqueName([...kept.values()], member.name)))
      continue
    if (!kept.has(member.id)) kept.set(member.id, member)
    if (email) emails.add(email)
  }
  return [...kept.values()]
}

/** Returns the only person with this name, or `undefined` if several people have it. Some people commit with another
 * e-mail address than the one of their account. Only their name identifies them then. */
function findByUniqueName(
  members: readonly DailySummaryMember[],
  name: string,
): DailySummaryMember | undefined {
  const named = members.filter((member) => member.name.trim() === name.trim())
  return named.length === 1 ? named[0] : undefined
}

/** Returns the people of one project. Compare names only among them: in another project, somebody else may have the
 * same name. */
export const peopleOf = (project: DailySummaryProject, members: readonly DailySummaryMember[]) =>
  members.filter(({ id }) => project.members.includes(id))

const isCommitAuthor = ({ id }: DailySummaryMember) => id.startsWith(COMMIT_AUTHOR)
const emailKey = (email = '') => email.trim().toLowerCase()

export function memberByEmail(members: readonly DailySummaryMember[], email: string) {
  const key = emailKey(email)
  return key ? members.find((member) => emailKey(member.email) === key) : undefined
}

/** Returns the member who made the commit. If the author is not a member, returns a new person for them. */
export function memberByCommitAuthor(
  members: readonly DailySummaryMember[],
  commit: GitCommitRecord,
): DailySummaryMember {
  const author = normalizeCommitAuthor(commit)
  return (
    members.find(({ id }) => id === author.id) ??
    memberByEmail(members, author.email) ??
    findByUniqueName(members, author.name) ??
    author
  )
}

function sameMemberIdentity(
  email: string | undefined,
  name: string | undefined,
  member: DailySummaryMember,
): boolean {
  const [address, words] = [emailKey(email), name?.trim()]
  return (
    (address !== '' && address === emailKey(member.email)) || (Boolean(words) && words === member.name.trim())
  )
}

interface Owned {
  ownerUserId?: string
  ownerEmail?: string
  ownerName?: string
}

/** True if the member owns the task or todo. Names are compared only if the owner's id is unknown, because two people
 * can have the same name. */
const isOwner = ({ ownerUserId, ownerEmail, ownerName }: Owned, member: DailySummaryMember) =>
  ownerUserId === member.id || sameMemberIdentity(ownerEmail, ownerUserId ? '' : ownerName, member)

export const taskMatchesMember = (task: DailySummaryTaskSignal, member: DailySummaryMember): boolean =>
  isOwner(task, member)
export const todoMatchesMember = (todo: TaskTodo, member: DailySummaryMember): boolean =>
  isOwner(todo, member)
export const memberMatchesSummary = (member: DailySummaryMember, summary: MemberWorkSummary): boolean =>
  summary.memberId === member.id
