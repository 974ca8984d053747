import FileText from 'lucide-solid/icons/file-text'
import { createEffect, on, Show } from 'solid-js'
import { t } from '../text/t.ts'
import { createDailySummaryController, type DailySummaryPageProps } from './controller.ts'
import { DailySummaryGenerationDialog } from './generation-dialog.tsx'
import { HistoryDropdown } from './history-dropdown.tsx'
import { ProjectList } from './project-list.tsx'
import { DailySummaryVisualReport } from './report/visual-report.tsx'
import { formatGeneratedAt } from './times.ts'
import { Toolbar } from './toolbar.tsx'
import './daily-summary-page.css'

/** The page on which the user generates summaries of a project's work over some days, and reads the saved ones. */
export function DailySummaryPage(props: DailySummaryPageProps) {
  let detail: HTMLElement | undefined
  const summary = createDailySummaryController(props)
  createEffect(
    on(
      () => summary.shown()?.id,
      () => detail?.scrollTo({ top: 0 }),
    ),
  )
  return (
    <section class="daily-summary-page" aria-label={t('dailySummary')}>
      <ProjectList
        projects={summary.projects()}
        healthOf={summary.healthOf}
        selectedId={summary.projectId()}
        onSelect={summary.selectProject}
      />
      <div class="pane">
        <Toolbar summary={summary} models={props.models} />
        <Show
          when={summary.shown()}
          fallback={
            <div class="summary-empty">
              <FileText size={28} />
              <h2>{t('dailySummaryNoGenerated')}</h2>
              <p>{t('dailySummaryNoGeneratedHint')}</p>
            </div>
          }
        >
          {(shown) => (
            <article ref={detail} class="summary-detail">
              <header class="summary-head">
                <div class="selectable">
                  <p>{shown().rangeLabel}</p>
                  <h1 title={shown().headline}>{shown().headline}</h1>
                  <p>{`${t('dailySummaryGeneratedAt')}: ${formatGeneratedAt(shown().generatedAt)}`}</p>
                </div>
                <HistoryDropdown
                  activeHistory={shown()}
                  histories={summary.histories()}
                  onSelect={summary.selectHistory}
                />
              </header>
              <DailySummaryVisualReport summary={shown()} />
            </article>
          )}
        </Show>
      </div>
      <DailySummaryGenerationDialog
        status={summary.generation.status()}
        lines={summary.generation.lines()}
        onConfirm={summary.confirmGeneratedSummary}
        onClose={summary.generation.close}
        onCancel={summary.generation.cancel}
      />
    </section>
  )
}
