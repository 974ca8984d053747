import type { PreferredLanguage } from '@quillmere/domain/preferred-language'
import { wikiRulesPath } from '@quillmere/domain/wiki-paths'
import OctagonX from 'lucide-solid/icons/octagon-x'
import { createMemo, Show } from 'solid-js'
import { exactLabel } from '../lib/exact-label.ts'
import { t } from '../text/t.ts'
import { exactText } from '../ui/exact-text.tsx'
import type { WikiController } from './controller.ts'
import type { WikiDocumentSource } from './document/source.ts'
import { WikiDocument } from './document/wiki-document.tsx'
import { wikiRulesMarkdown } from './rules/rules.ts'

/** One document, under its name. */
export function WikiReaderPane(props: { wiki: WikiController; preferredLanguage: PreferredLanguage }) {
  const { wiki } = props
  const { document, loading } = wiki.reader

  const language = createMemo(() => wiki.project()?.preferredLanguage || props.preferredLanguage)
  const rules = createMemo(
    (): WikiDocumentSource => ({ filePath: wikiRulesPath, content: wikiRulesMarkdown(language()) }),
  )
  /** What is on screen; nothing while it is read or cannot be shown. */
  const source = () => (wiki.path() === wikiRulesPath ? rules() : document())
  const problem = () => wiki.reader.error() || (!loading() && wiki.tree().error)

  return (
    <article class="pane wiki-reader">
      <header class="bar">
        <h2 class="cut" title={exactLabel(wiki.path())}>
          {exactText(wiki.documentName())}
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
        {(shown) => (
          <WikiDocument
            source={shown()}
            title={wiki.documentName()}
            onNavigate={wiki.openPath}
            onFail={wiki.reader.fail}
          />
        )}
      </Show>
    </article>
  )
}
