import type { ProjectMember, Task, TaskTodo } from '@quillmere/domain/cloud-records'
import type { GitCommitRecord } from '@quillmere/domain/workspace-records'
import type {
  CurrentUser,
  DailySummaryMember,
  DailySummaryProject,
  DailySummaryTaskSignal,
  MemberWorkSummary,
} from './records.ts'

/** People of a project: members, owners of tasks and todos, and commit authors. The same person can occur in several
 * of these roles. */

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

/** Removes duplicates by id and e-mail address. A commit author is dropped if exactly one person before has the same
 * name. */
export function mergeMembers(members: readonly DailySummaryMember[]): DailySummaryMember[] {
  const kept = new Map<string, DailySummaryMember>()
  const emails = new Set<string>()
  for (const member of members) {
    const email = emailKey(member.email)
    if (emails.has(email) || (isCommitAuthor(member) && onlyOneNamed([...kept.values()], member.name)))
      continue
    if (!kept.has(member.id)) kept.set(member.id, member)
    if (email) emails.add(email)
  }
  return [...kept.values()]
}

/** Returns the only member with this name. Used because people also commit with other addresses than that of their
 * account. If two members have the same name, returns `undefined`. */
function onlyOneNamed(members: readonly DailySummaryMember[], name: string): DailySummaryMember | undefined {
  const named = members.filter((member) => member.name.trim() === name.trim())
  return named.length === 1 ? named[0] : undefined
}

/** Returns the people of one project. Names are only compared within a project, because another one may have a
 * person of the same name. */
export const peopleOf = (project: DailySummaryProject, members: readonly DailySummaryMember[]) =>
  members.filter(({ id }) => project.members.includes(id))

const isCommitAuthor = ({ id }: DailySummaryMember) => id.startsWith(COMMIT_AUTHOR)
const emailKey = (email = '') => email.trim().toLowerCase()

export function memberByEmail(members: readonly DailySummaryMember[], email: string) {
  const key = emailKey(email)
  return key ? members.find((member) => emailKey(member.email) === key) : undefined
}

/** Returns the member who made the commit. If there is none, returns the commit's author as a new person. */
export function memberByCommitAuthor(
  members: readonly DailySummaryMember[],
  commit: GitCommitRecord,
): DailySummaryMember {
  const author = normalizeCommitAuthor(commit)
  return (
    members.find(({ id }) => id === author.id) ??
    memberByEmail(members, author.email) ??
    onlyOneNamed(members, author.name) ??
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

/** Compares names only if the owner's account is unknown, because two people may have the same name. */
const isOwner = ({ ownerUserId, ownerEmail, ownerName }: Owned, member: DailySummaryMember) =>
  ownerUserId === member.id || sameMemberIdentity(ownerEmail, ownerUserId ? '' : ownerName, member)

export const taskMatchesMember = (task: DailySummaryTaskSignal, member: DailySummaryMember): boolean =>
  isOwner(task, member)
export const todoMatchesMember = (todo: TaskTodo, member: DailySummaryMember): boolean =>
  isOwner(todo, member)
export const memberMatchesSummary = (member: DailySummaryMember, summary: MemberWorkSummary): boolean =>
  summary.memberId === member.id
