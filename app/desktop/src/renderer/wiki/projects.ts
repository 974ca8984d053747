import type { Project } from '@quillmere/domain/cloud-records'

/** Returns the projects without deleted ones and duplicates. Archived projects are included, because their documents
 * can still be read. */
export function normalizeWikiProjects(projects: readonly Project[]): Project[] {
  const byId = new Map<string, Project>()
  for (const project of projects)
    if (project.id && !project.isDestroyed && !project.deletedAt && !byId.has(project.id))
      byId.set(project.id, project)
  return [...byId.values()]
}

/** Updates the known projects with the given ones, and adds those that are new. Projects that are not in `given` are
 * kept. */
export function mergeWikiProjects(known: readonly Project[], given: readonly Project[]): Project[] {
  const updates = new Map(given.map((project) => [project.id, project]))
  return normalizeWikiProjects([...known.map((project) => updates.get(project.id) ?? project), ...given])
}

/** Returns the project with the given id or name. If no name matches exactly, upper and lower case are ignored. */
export function findWikiProject(projects: readonly Project[], text: string): Project | undefined {
  const lower = text.toLowerCase()
  return (
    projects.find(({ id }) => id === text) ??
    projects.find(({ name }) => name === text) ??
    projects.find(({ name }) => name.toLowerCase() === lower)
  )
}
