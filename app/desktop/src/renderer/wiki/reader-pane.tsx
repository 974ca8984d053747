import type { PreferredLanguage } from '@quillmere/domain/cloud-records'
import { wikiRulesPath } from '@quillmere/domain/wiki-paths'
import OctagonX from 'lucide-solid/icons/octagon-x'
import { createMemo, Show } from 'solid-js'
import { t } from '../text/t.ts'
import type { WikiController } from './controller.ts'
import { WikiDocument, type WikiDocumentSource } from './document/wiki-document.tsx'
import { wikiRulesMarkdown } from './rules/rules.ts'

/** News of the project must not load the document on screen anew. */
const isSameDocument = (left?: WikiDocumentSource, right?: WikiDocumentSource) =>
  left?.filePath === right?.filePath &&
  left?.content === right?.content &&
  left?.context?.revision === right?.context?.revision &&
  left?.context?.projectId === right?.context?.projectId

/** One document, under its name. */
export function WikiReaderPane(props: { wiki: WikiController; preferredLanguage: PreferredLanguage }) {
  const { wiki } = props
  const { file, loading } = wiki.reader

  /** What is on screen; nothing while it is read or cannot be shown. */
  const source = createMemo(
    (): WikiDocumentSource | undefined => {
      const project = wiki.project()
      if (wiki.path() === wikiRulesPath) {
        const language = project?.preferredLanguage || props.preferredLanguage
        return { filePath: wikiRulesPath, content: wikiRulesMarkdown(language) }
      }
      const read = file()
      if (!project || !read?.ok) return undefined
      const { id: projectId, name: projectName, repositoryUrl } = project
      const { filePath, content, branch = '', revision } = read
      return {
        filePath,
        content,
        // The resources of the same commit.
        context: { projectId, projectName, repositoryUrl, branch, revision },
      }
    },
    undefined,
    { equals: isSameDocument },
  )
  const problem = () => wiki.reader.error() || (!loading() && wiki.tree().error)

  return (
    <article class="pane wiki-reader">
      <header class="bar">
        <h2 class="cut" title={wiki.path()}>
          {wiki.documentName()}
        </h2>
      </header>
      <Show
        when={source()}
        fallback={
          <p class="wiki-reader-state message" classList={{ error: Boolean(problem()) }} role="status">
            <Show when={problem()}>
              <OctagonX size={16} />
            </Show>
            {problem() ||
              (loading() || wiki.tree().loading || wiki.tree().refreshing
                ? t('loading')
                : t('wikiNoFileSelected'))}
          </p>
        }
      >
        {(shown) => <WikiDocument source={shown()} title={wiki.documentName()} onNavigate={wiki.openPath} />}
      </Show>
    </article>
  )
}
