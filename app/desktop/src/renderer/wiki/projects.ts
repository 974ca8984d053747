import type { Project } from '@quillmere/domain/cloud-records'

/** Removes deleted projects and duplicates. Archived projects are kept, because they have documents, too. */
export function normalizeWikiProjects(projects: readonly Project[]): Project[] {
  const byId = new Map<string, Project>()
  for (const project of projects)
    if (project.id && !project.isDestroyed && !project.deletedAt && !byId.has(project.id))
      byId.set(project.id, project)
  return [...byId.values()]
}

/** Updates known projects and adds new ones. `given` may be only a part of all projects. */
export function mergeWikiProjects(known: readonly Project[], given: readonly Project[]): Project[] {
  const updates = new Map(given.map((project) => [project.id, project]))
  return normalizeWikiProjects([...known.map((project) => updates.get(project.id) ?? project), ...given])
}

/** Finds a project by its id or name. If no name matches exactly, upper and lower case are ignored. */
export function findWikiProject(projects: readonly Project[], text: string): Project | undefined {
  const lower = text.toLowerCase()
  return (
    projects.find(({ id }) => id === text) ??
    projects.find(({ name }) => name === text) ??
    projects.find(({ name }) => name.toLowerCase() === lower)
  )
}
