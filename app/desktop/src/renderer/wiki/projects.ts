import type { Project } from '@quillmere/domain/cloud-records'

/** Archived projects have documents too; deleted ones are gone. */
export function normalizeWikiProjects(projects: readonly Project[]): Project[] {
  const byId = new Map<string, Project>()
  for (const project of projects)
    if (project.id && !project.isDestroyed && !project.deletedAt && !byId.has(project.id))
      byId.set(project.id, project)
  return [...byId.values()]
}

/** Brings known projects up to date and adds new ones. The given list may be only a part of all. */
export function mergeWikiProjects(known: readonly Project[], given: readonly Project[]): Project[] {
  const updates = new Map(given.map((project) => [project.id, project]))
  return normalizeWikiProjects([...known.map((project) => updates.get(project.id) ?? project), ...given])
}

/** The project that a typed text means: its id, its name, or its name in another letter case. */
export function findWikiProject(projects: readonly Project[], text: string): Project | undefined {
  const lower = text.toLowerCase()
  return (
    projects.find(({ id }) => id === text) ??
    projects.find(({ name }) => name === text) ??
    projects.find(({ name }) => name.toLowerCase() === lower)
  )
}
