import type { PreferredLanguage } from '@quillmere/domain/preferred-language'
import { wikiRulesPath } from '@quillmere/domain/wiki-paths'
import ArrowLeft from 'lucide-solid/icons/arrow-left'
import OctagonX from 'lucide-solid/icons/octagon-x'
import X from 'lucide-solid/icons/x'
import { createComputed, createMemo, on, Show } from 'solid-js'
import { escapeBidi } from '../lib/escape-bidi.ts'
import { t } from '../text/t.ts'
import { markBidi } from '../ui/mark-bidi.tsx'
import type { WikiController, WikiDeadEnd } from './controller.ts'
import type { WikiDocumentSource } from './document/source.ts'
import { WikiDocument } from './document/wiki-document.tsx'
import { wikiRulesMarkdown } from './rules/rules.ts'

/** The pane that shows the selected document, with the document's name above. */
export function WikiReaderPane(props: { wiki: WikiController; preferredLanguage: PreferredLanguage }) {
  const { wiki } = props
  const { document: shownDocument, loading } = wiki.reader

  const language = createMemo(() => wiki.project()?.preferredLanguage || props.preferredLanguage)
  const rules = createMemo(
    (): WikiDocumentSource => ({ filePath: wikiRulesPath, content: wikiRulesMarkdown(language()) }),
  )
  /** The document to show. Undefined while it is loading, and if it cannot be shown. */
  const source = () => (wiki.path() === wikiRulesPath ? rules() : shownDocument())
  const problem = () => wiki.reader.error() || (!loading() && wiki.tree().error)

  let pane!: HTMLElement
  let page: HTMLElement | undefined
  let hadFocus = false
  // Remember whether the old document has the focus. An effect would run too late, when the old document has been
  // removed from the page.
  createComputed(
    on(source, () => {
      hadFocus ||= pane?.contains(document.activeElement) ?? false
    }),
  )
  /** Focuses the new document if the old one had the focus. Does nothing if the user has focused something else
   * meanwhile. */
  function passFocus(shown: HTMLElement): void {
    page = shown
    const { activeElement } = document
    const isLost = activeElement === document.body || pane.contains(activeElement)
    if (hadFocus && isLost) page.focus({ preventScroll: true })
    hadFocus = false
  }
  function closeDeadEnd(): void {
    page?.focus({ preventScroll: true })
    wiki.leaveDeadEnd()
  }

  return (
    <article ref={pane} class="pane wiki-reader">
      <header class="bar">
        <Show when={wiki.canGoBack()}>
          <button
            type="button"
            class="icon-button"
            aria-label={t('back')}
            title={t('back')}
            onClick={wiki.goBack}
          >
            <ArrowLeft size={14} />
          </button>
        </Show>
        <h2 class="cut" title={escapeBidi(wiki.path())}>
          {markBidi(wiki.documentName())}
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
            onShown={passFocus}
            onFail={wiki.reader.fail}
          />
        )}
      </Show>
      <Show when={wiki.deadEnd()}>
        {(deadEnd) => (
          <p class="wiki-dead-end message selectable" role="status">
            <DeadEndText deadEnd={deadEnd()} branch={wiki.tree().selectedBranch} />
            <button
              type="button"
              class="icon-button small"
              aria-label={t('close')}
              title={t('close')}
              onClick={closeDeadEnd}
            >
              <X size={14} />
            </button>
          </p>
        )}
      </Show>
    </article>
  )
}

function DeadEndText(props: { deadEnd: WikiDeadEnd; branch: string }) {
  const text = () => {
    const { deadEnd, branch } = props
    if ('page' in deadEnd) return t('wikiPageMissing', { path: deadEnd.page, branch })
    if ('folder' in deadEnd) return t('wikiIndexMissing', deadEnd)
    return 'branch' in deadEnd ? t('wikiBranchMissing', deadEnd) : t('wikiWebAddress')
  }
  return (
    <span>
      {text()} {'address' in props.deadEnd && <code>{markBidi(props.deadEnd.address)}</code>}
    </span>
  )
}
