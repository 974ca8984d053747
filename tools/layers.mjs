// Checks which folders import from which others. The error for a wrong import says what the folder may import.
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = resolve(dirname(fileURLToPath(import.meta.url)), '..')
const source = 'app/desktop/src'

/** The folders of the page's source, from the lowest layer to the highest. Each may import from itself and from the
 * folders before it. */
const page = [
  'brand',
  'lib',
  'storage',
  'text',
  'cloud',
  'ui',
  'shell',
  'sign-in',
  'models',
  'conversation',
  'turns',
  'projects',
  'tasks',
  'todos',
  'workflows',
  'workspace',
  'quick-messages',
  'wiki',
  'daily-summary',
  'strike-team',
  'settings',
  'app',
].map((room) => `page's ${room}`)

/** What each folder or file may import. Entries with longer paths come first, because a file belongs to the first entry
 * that contains it. */
const rooms = {
  [`${source}/main/network`]: ['domain', 'host interface', 'network'],
  [`${source}/main/shell`]: ['domain', 'bridge', 'host interface', 'network', 'shell'],
  [`${source}/main/workspace`]: ['domain', 'bridge', 'host interface', 'shell', 'workspace'],
  [`${source}/main/agent`]: ['domain', 'bridge', 'host interface', 'network', 'shell', 'workspace', 'agent'],
  [`${source}/main/wiki`]: ['domain', 'bridge', 'host interface', 'shell', 'workspace', 'agent', 'wiki'],
  [`${source}/main`]: [
    'domain',
    'bridge',
    'host interface',
    'host',
    'shell',
    'workspace',
    'agent',
    'wiki',
    'main',
  ],
  [`${source}/host/desktop-host.ts`]: ['domain', 'bridge'],
  [`${source}/host/system-programs.ts`]: [],
  [`${source}/host`]: ['domain', 'bridge', 'host interface', 'host'],
  [`${source}/bridge`]: ['domain', 'bridge'],
  ...Object.fromEntries(
    page.map((room, floor) => [
      `${source}/renderer/${room.split(' ')[1]}`,
      ['domain', 'bridge', ...page.slice(0, floor + 1)],
    ]),
  ),
  [`${source}/renderer`]: ['domain', 'bridge', ...page],
  'app/desktop/mcp': ['domain', 'network', 'mcp'],
  'packages/domain': ['domain'],
  'services/cloud': ['domain', 'cloud'],
}
const names = {
  [`${source}/host/desktop-host.ts`]: 'host interface',
  [`${source}/host/system-programs.ts`]: 'host interface',
  'packages/domain': 'domain',
  'services/cloud': 'cloud',
}
const roomOf = (file) => Object.keys(rooms).find((room) => file === room || file.startsWith(`${room}/`))
const nameOf = (room) =>
  names[room] ?? `${room.startsWith(`${source}/renderer/`) ? "page's " : ''}${room.split('/').at(-1)}`

// Search only these folders. In their parent folders, a build may be creating and deleting folders at the same time.
const files = [source, 'app/desktop/mcp', 'packages/domain/src', 'services/cloud/src']
  .flatMap((top) =>
    readdirSync(join(root, top), { recursive: true }).map((file) => `${top}/${file.split(sep).join('/')}`),
  )
  .filter((file) => /\.tsx?$/.test(file) && !/\.test\.tsx?$|\/testing\//.test(file))

let wrong = 0
for (const file of files) {
  const from = roomOf(file)
  if (!from) continue
  const text = readFileSync(join(root, file), 'utf8')
  for (const [, target] of text.matchAll(/(?:from|import)\s*\(?\s*['"]([^'"]+)['"]/g)) {
    const domain = target.startsWith('@quillmere/')
    if (!domain && !target.startsWith('.')) continue
    const to = domain
      ? target.startsWith('@quillmere/domain')
        ? 'packages/domain'
        : 'services/cloud'
      : roomOf(
          relative(root, resolve(root, dirname(file), target))
            .split(sep)
            .join('/'),
        )
    if (to && rooms[from].includes(nameOf(to))) continue
    wrong++
    console.error(
      `${file}: ${nameOf(from)} may not import ${to ? nameOf(to) : target}; it may import ${rooms[from].join(', ')}. What both sides need belongs in packages/domain.`,
    )
  }
}
if (wrong) process.exit(1)
console.log(`layers: ${files.length} files keep to their rooms`)
