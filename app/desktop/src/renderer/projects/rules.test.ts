import type { Project } from '@quillmere/domain/cloud-records'
import { expect, test } from 'vitest'
import { formatProjectCollapsedTitle, formatRepositoryLabel } from './labels.ts'
import * as rules from './rules.ts'
import { createWorkspaceSelectionMemory } from './selection-memory.ts'

const project = (fields: Partial<Project>) =>
  ({ id: 'p', name: 'Mere', role: 'owner', isArchived: false, isDestroyed: false, ...fields }) as Project

test('archived projects stand last, the newest first in each part', () => {
  const projects = [
    project({ id: 'archived', isArchived: true, createdAt: '2027' }),
    project({ id: 'a', createdAt: '2025' }),
    project({ id: 'b', createdAt: '2025' }),
    project({ id: 'undated', updatedAt: '2026' }),
  ]
  expect(rules.sortProjects(projects).map(({ id }) => id)).toEqual(['undated', 'b', 'a', 'archived'])
})

test('what a role may do holds only where the service does not say', () => {
  const may = (fields: Partial<Project>) =>
    Object.entries({
      edit: rules.canEditProject,
      archive: rules.canArchiveProject,
      restore: rules.canRestoreProject,
      destroy: rules.canDestroyProject,
      leave: rules.canLeaveProject,
    })
      .filter(([, rule]) => rule(project(fields)))
      .map(([name]) => name)
      .join(' ')
  expect(may({})).toBe('edit archive destroy')
  expect(may({ isArchived: true })).toBe('restore destroy')
  expect(may({ role: 'admin' })).toBe('archive leave')
  expect(may({ role: 'member' })).toBe('leave')
  expect(may({ isDestroyed: true })).toBe('')
  expect(may({ canEdit: false, canLeave: true })).toBe('archive destroy leave')
})

test('a repository is named by host and path', () => {
  const labels = {
    'git@host:team/app.git': 'host/team/app',
    'host:team/app.git': 'host/team/app',
    'https://host/team/app.git': 'host/team/app',
    'https://me:secret@host': 'host',
    '  ': 'No repository',
    '/srv/app.git': '/srv/app',
    'ssh://[': 'ssh://[',
  }
  for (const [url, label] of Object.entries(labels)) expect(formatRepositoryLabel(url), url).toBe(label)
  expect(formatProjectCollapsedTitle(project({}), 0)).toBe('Mere - Active')
  expect(formatProjectCollapsedTitle(project({}), 1)).toBe('Mere - Active - 1 task needs review')
  expect(formatProjectCollapsedTitle(project({}), 3)).toBe('Mere - Active - 3 tasks need review')
})

test('the last workflow and task of each place are remembered', () => {
  const memory = createWorkspaceSelectionMemory()
  memory.rememberTask('p', 'w', 't')
  memory.rememberWorkflow('p', 'other')
  memory.forgetTask('p', 'w', 'another')
  expect([memory.workflowForProject('p'), memory.taskForWorkflow('p', 'w')]).toEqual(['other', 't'])
  memory.forgetWorkflow('p', 'w')
  expect([memory.workflowForProject('p'), memory.taskForWorkflow('p', 'w')]).toEqual(['other', ''])
})
