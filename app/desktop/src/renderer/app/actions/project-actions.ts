import type { Project, ProjectInput } from '@quillmere/domain/cloud-records'
import { readGitFailure } from '@quillmere/domain/git-failure'
import type { RemoteBranchList } from '@quillmere/domain/workspace-records'
import { lookupProjectMember } from '../../cloud/projects.ts'
import { getBridge } from '../../lib/bridge.ts'
import { messageOf } from '../../lib/log.ts'
import { t } from '../../text/t.ts'
import type { Question } from '../../ui/question.ts'
import type { AppStore } from '../app-store.ts'
import type { PromptController } from '../prompts/prompt-controller.ts'
import { gitUserName } from '../session.ts'
import { destroyQuestion, runAction } from './run-action.ts'

export function createProjectActions(app: AppStore, { leave }: Pick<PromptController, 'leave'>) {
  const { session, menus, cardMotion, projects } = app
  const dialog = app.dialogs.project

  async function openEditProject(project: Project): Promise<void> {
    menus.resetFloatingState()
    dialog.show(project)
    const stillEdits = () => dialog.open() && dialog.editing()?.id === project.id
    try {
      await dialog.renew(projects.getDetails)
    } catch (error) {
      if (stillEdits()) dialog.setError(messageOf(error) || 'Unable to load project details.')
    }
  }

  async function saveProject(values: () => ProjectInput): Promise<void> {
    const editing = dialog.editing()
    const isSaved = await dialog.save(async (isWanted) => {
      const input = values()
      if (editing) await dialog.renew(projects.getDetails)
      else await prepareRepository(input)
      if (!isWanted()) return
      const saved = await projects.save(editing ? values() : input, editing)
      cardMotion.mark('project', saved.id, editing ? 'edit' : 'create')
    }, 'Project request failed.')
    if (isSaved && !editing) app.screens.close()
  }

  /** Creates the first commit if the repository is empty. Called before the project is created in the cloud,
   * because a task's branch needs a commit to start from. */
  async function prepareRepository({ repositoryUrl, name }: ProjectInput): Promise<void> {
    const signedIn = session.authSession()
    const bridge = getBridge()
    if (!bridge)
      throw new Error('Project repository initialization is available only inside the desktop runtime.')
    const prepared = await bridge.workspace.prepareProjectRepository({
      repositoryUrl,
      projectName: name,
      gitUserName: gitUserName(signedIn),
      gitUserEmail: signedIn.user.email,
    })
    if (!prepared.ok)
      throw new Error(readGitFailure(prepared.error || 'Unable to prepare the project repository.').sentence)
  }

  const act = (
    failure: string,
    work: (project: Project) => Promise<void>,
    question?: (name: string) => Question,
  ) =>
    async function actOn(project: Project): Promise<void> {
      menus.resetFloatingState()
      await runAction(projects, project, failure, work, question?.(project.name))
    }

  const remove = (operation: 'destroy' | 'leave') => async (project: Project) => {
    const wasActive = projects.activeId() === project.id
    if (!(await projects[operation](project))) return
    await leave(project.id)
    app.workspaceSelectionMemory.forgetProject(project.id)
    app.workspaceBindings.removeBindingsForProject(project.id)
    if (wasActive) app.leaveTasks()
  }

  return {
    openNewProjectDialog(): void {
      menus.resetFloatingState()
      dialog.show()
    },
    openEditProject,
    saveProject,
    async testProjectGitUrl(repositoryUrl: string): Promise<RemoteBranchList> {
      const answer = await getBridge()?.workspace.listProjectRemoteBranches({ repositoryUrl })
      const { ok = false, branches = [], error } = answer ?? {}
      const reason = error || 'Git validation is available only inside the desktop runtime.'
      return ok ? { ok, branches } : { ok, branches, error: readGitFailure(reason).sentence }
    },
    lookupProjectMemberRegistration: (email: string) => lookupProjectMember(session.token(), email),
    archiveProject: act('Unable to archive project.', async (project) => {
      const archived = await projects.archive(project)
      cardMotion.mark('project', archived?.id, 'archive')
    }),
    restoreProject: act('Unable to restore project.', async (project) => {
      const restored = await projects.restore(project)
      cardMotion.mark('project', restored?.id, 'restore')
    }),
    destroyProject: act('Unable to destroy project.', remove('destroy'), (name) =>
      destroyQuestion(t('destroyProjectConfirm', { name })),
    ),
    leaveProject: (project: Project) =>
      act(t('leaveProjectFailed'), remove('leave'), (name) => ({
        text: t('leaveProjectConfirm', { name }),
        confirmLabel: t('leaveProject'),
        isDestructive: true,
      }))(project),
  }
}
