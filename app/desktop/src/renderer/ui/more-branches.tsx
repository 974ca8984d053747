import { Show } from 'solid-js'
import { t } from '../text/t.ts'

/** Maximum number of branches that a list shows. To find another branch, the user types a part of its name. */
export const MAX_SHOWN_BRANCHES = 100

/** Says how many branches the list leaves out. Shown at the end of the list. */
export const MoreBranches = (props: { count: number }) => (
  <Show when={props.count > 0}>
    <p class="message">{t('moreBranches', { count: props.count })}</p>
  </Show>
)
