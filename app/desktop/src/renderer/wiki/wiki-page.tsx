import type { AgentModelOption } from '@quillmere/domain/catalog'
import type { AuthSession, PreferredLanguage, Project } from '@quillmere/domain/cloud-records'
import type { AgentRuntimeRegistry } from '@quillmere/domain/registry'
import { t } from '../text/t.ts'

export interface WikiPageProps {
  projects: readonly Project[]
  activeProjectId: string
  authSession: AuthSession
  /** Of the active project. */
  preferredLanguage: PreferredLanguage
  customModels: readonly AgentModelOption[]
  modelRegistry: AgentRuntimeRegistry
}

/** The documents of the user's projects, one remote branch at a time, with a chat about them. */
export function WikiPage(_props: WikiPageProps) {
  return <section class="wiki-page" aria-label={t('wiki')} />
}
