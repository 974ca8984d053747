import { Show } from 'solid-js'
import { t } from '../text/t.ts'

/** Maximum number of branches in a list. Users find others by typing a part of the name. */
export const MAX_SHOWN_BRANCHES = 100

/** Shown at the end of a list that contains only some of the branches. */
export const MoreBranches = (props: { count: number }) => (
  <Show when={props.count > 0}>
    <p class="message">{t('moreBranches', { count: props.count })}</p>
  </Show>
)
