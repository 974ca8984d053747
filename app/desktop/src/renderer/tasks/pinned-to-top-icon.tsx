import ArrowUpToLine from 'lucide-solid/icons/arrow-up-to-line'

export const PinnedToTopIcon = (props: { class?: string; size?: number }) => (
  <ArrowUpToLine class={props.class} size={props.size ?? 14} aria-hidden="true" />
)
