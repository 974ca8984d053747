import { Show } from 'solid-js'
import quillmereIcon from '../brand/logo.svg'
import quillmereWordmark from '../brand/wordmark.svg'
import { Column } from '../shell/column.tsx'
import type { AccountProps } from '../shell/panel-footer.tsx'
import type { PanelLayout } from '../shell/panel-layout.ts'
import { t } from '../text/t.ts'
import './project-column.css'

interface ProjectColumnProps {
  layout: PanelLayout
  showStageBadge: boolean
  account: AccountProps
}

export function ProjectColumn(props: ProjectColumnProps) {
  return (
    <Column
      panel="project"
      layout={props.layout}
      collapsed={props.layout.projectCollapsed()}
      account={props.account}
    >
      <Show
        when={props.layout.projectCollapsed()}
        fallback={
          <div class="brand">
            <img src={quillmereWordmark} alt="Quillmere" />
            <Show when={props.showStageBadge}>
              <span class="badge">{t('stage')}</span>
            </Show>
          </div>
        }
      >
        <button
          type="button"
          class="collapsed-token"
          title="Quillmere"
          aria-label="Expand project list"
          onClick={() => props.layout.setProjectCollapsed(false)}
        >
          <img src={quillmereIcon} alt="" />
        </button>
      </Show>
    </Column>
  )
}
