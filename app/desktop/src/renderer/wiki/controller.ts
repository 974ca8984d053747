/** What the wiki page shows: one project, one of its branches, one document. */
import type { AuthSession, Project } from '@quillmere/domain/cloud-records'
import { createTickets } from '@quillmere/domain/order'
import { wikiRulesPath } from '@quillmere/domain/wiki-paths'
import type { WikiEntry } from '@quillmere/domain/wiki-records'
import { createEffect, createMemo, createSignal, on } from 'solid-js'
import { listProjectsPage } from '../cloud/projects.ts'
import { messageOf } from '../lib/log.ts'
import { t } from '../text/t.ts'
import { createWikiNavigation } from './navigation.ts'
import { findWikiProject, mergeWikiProjects, normalizeWikiProjects } from './projects.ts'
import { createWikiReader } from './reader.ts'
import { parentDirectories, preferredWikiFile, treeEntries, visibleEntries } from './tree.ts'
import { createWikiTrees } from './trees.ts'

interface Options {
  projects: readonly Project[]
  activeProjectId: string
  authSession: AuthSession
}

export function createWikiController(props: Options) {
  // A renewed session is still the same user's.
  const userId = createMemo(() => props.authSession.user.id)
  const navigation = createWikiNavigation(userId)
  const { treeOf, update, load } = createWikiTrees()
  const reader = createWikiReader()
  const list = createWikiProjectList(props)
  const [target, setTarget] = createSignal({ projectId: '', path: wikiRulesPath })
  const [expanded, setExpanded] = createSignal<ReadonlySet<string>>(new Set())
  const [refreshing, setRefreshing] = createSignal(false)
  /** False until the remembered place is known. */
  const [hydrated, setHydrated] = createSignal(false)

  const project = createMemo(() => list.projects().find(({ id }) => id === target().projectId))
  const tree = createMemo(() => treeOf(target().projectId))
  const entries = createMemo(() => treeEntries(tree()))

  createEffect(
    on(userId, async () => {
      setHydrated(false)
      if (!(await navigation.load())) return
      openProject(firstProject(navigation.state().lastProjectId))
      setHydrated(true)
    }),
  )
  // A project that is deleted while it is open gives way to another.
  createEffect(
    on(list.projects, () => {
      if (hydrated() && target().projectId && !project()) openProject(firstProject())
    }),
  )

  const firstProject = (preferredId?: string): Project | undefined => {
    const projects = list.projects()
    const withId = (id?: string) => projects.find((candidate) => candidate.id === id)
    return withId(preferredId) ?? withId(props.activeProjectId) ?? projects[0]
  }

  function openProject(next: Project | undefined): void {
    setExpanded(new Set<string>())
    reader.clear()
    if (!next) {
      setTarget({ projectId: '', path: wikiRulesPath })
      return
    }
    const { branch } = navigation.placeIn(next.id)
    const path = navigation.documentOn(next.id, branch)
    const { loaded, selectedBranch } = treeOf(next.id)
    point(next.id, path)
    navigation.rememberLocation(next.id, branch, path)
    if (!loaded || selectedBranch !== branch) void loadTree(next, branch, false)
    else showDocument(next, path)
  }

  async function loadTree(of: Project, branch: string, refresh: boolean): Promise<void> {
    const before = treeOf(of.id)
    const listing = await load(of, branch, refresh)
    if (!listing || target().projectId !== of.id) return
    const { ok, needsBranchSelection, selectedBranch } = listing
    if (!ok && refresh && before.loaded && !needsBranchSelection) return
    const path = preferredWikiFile(listing.entries, target().path)
    point(of.id, path)
    if (ok && selectedBranch) navigation.rememberLocation(of.id, selectedBranch, path)
    showDocument(of, path)
  }

  /** Marks a document in the tree, with the folders above it open. */
  function point(projectId: string, path: string): void {
    setTarget({ projectId, path })
    setExpanded(new Set([...expanded(), ...parentDirectories(path)]))
  }

  function showDocument(of: Project, path: string): void {
    if (path === wikiRulesPath) reader.clear()
    else void reader.read(of, treeOf(of.id), path)
  }

  function openBranch(branch: string): void {
    const of = project()
    if (!of || branch === tree().selectedBranch) return
    const path = navigation.documentOn(of.id, branch)
    update(of.id, { selectedBranch: branch, revision: '', entries: [], loaded: false })
    reader.clear()
    point(of.id, path)
    navigation.rememberLocation(of.id, branch, path)
    void loadTree(of, branch, false)
  }

  function toggleFolder(path: string): void {
    const next = new Set(expanded())
    if (!next.delete(path)) next.add(path)
    setExpanded(next)
  }

  function openFile(path: string): void {
    const of = project()
    if (!of) return
    point(of.id, path)
    navigation.rememberLocation(of.id, tree().selectedBranch, path)
    showDocument(of, path)
  }

  return {
    ...list,
    navigation,
    reader,
    project,
    tree,
    path: () => target().path,
    visibleEntries: createMemo(() => visibleEntries(entries(), (folder) => expanded().has(folder))),
    isExpanded: (path: string) => expanded().has(path),
    refreshing,
    documentName: () =>
      entries().find(({ path }) => path === target().path)?.name ?? target().path.split('/').at(-1)!,
    openProject,
    openEntry: ({ path, type }: WikiEntry) => (type === 'directory' ? toggleFolder(path) : openFile(path)),
    openBranch,
    /** False for a text that means no project. */
    openProjectNamed(text: string): boolean {
      const found = findWikiProject(list.projects(), text)
      if (found && found.id !== target().projectId) openProject(found)
      return found !== undefined
    },
    /** Follows a link of a document. */
    openPath(path: string): void {
      if (entries().some((entry) => entry.path === path && entry.type === 'file')) openFile(path)
    },
    async refresh(): Promise<void> {
      if (refreshing()) return
      setRefreshing(true)
      try {
        await list.loadAll()
        const of = project()
        if (of) await loadTree(of, tree().selectedBranch, true)
      } finally {
        setRefreshing(false)
      }
    },
  }
}

export type WikiController = ReturnType<typeof createWikiController>

const PROJECTS_PER_PAGE = 100

/** The projects that the page was given, and all others once the user refreshes. */
function createWikiProjectList(props: Pick<Options, 'projects' | 'authSession'>) {
  const [projects, setProjects] = createSignal(normalizeWikiProjects(props.projects))
  const [loadingProjects, setLoading] = createSignal(false)
  const [projectsError, setError] = createSignal('')
  const tickets = createTickets()
  createEffect(
    on(
      () => props.projects,
      (given) => setProjects(mergeWikiProjects(projects(), given)),
      { defer: true },
    ),
  )

  async function readAll(): Promise<Project[]> {
    const { token } = props.authSession.session
    const found: Project[] = []
    let cursor: string | null = null
    do {
      const page = await listProjectsPage(token, { includeArchived: true, limit: PROJECTS_PER_PAGE, cursor })
      found.push(...page.items)
      cursor = page.nextCursor
    } while (cursor)
    return normalizeWikiProjects(found)
  }

  async function loadAll(): Promise<void> {
    const isNewest = tickets.take()
    setError('')
    setLoading(true)
    let error = ''
    const found = await readAll().catch((reason) => {
      error = messageOf(reason) || t('wikiProjectsUnavailable')
    })
    if (!isNewest()) return
    setLoading(false)
    setError(error)
    if (found) setProjects(found.length > 0 ? found : normalizeWikiProjects(props.projects))
  }

  return { projects, loadingProjects, projectsError, loadAll }
}
