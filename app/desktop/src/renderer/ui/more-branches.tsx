import { Show } from 'solid-js'
import { t } from '../text/t.ts'

/** Whoever looks for another one types a part of its name. */
export const MAX_SHOWN_BRANCHES = 100

/** Ends a list of branches that holds only some of them. */
export const MoreBranches = (props: { count: number }) => (
  <Show when={props.count > 0}>
    <p class="message">{t('moreBranches', { count: props.count })}</p>
  </Show>
)
