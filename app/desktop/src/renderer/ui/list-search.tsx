import RefreshCw from 'lucide-solid/icons/refresh-cw'
import './list-search.css'

interface ListSearchProps {
  label: string
  refreshLabel: string
  value: string
  loading: boolean
  onSearch: (text: string) => void
  onRefresh: () => void
}

/** A search field above a list, and a button that reloads the list. */
export function ListSearch(props: ListSearchProps) {
  return (
    <search class="list-search" classList={{ loading: props.loading }}>
      <input
        class="input"
        type="search"
        autocomplete="off"
        spellcheck={false}
        aria-label={props.label}
        placeholder={props.loading ? '' : props.label}
        value={props.value}
        onInput={(event) => props.onSearch(event.currentTarget.value)}
      />
      <RefreshButton label={props.refreshLabel} loading={props.loading} onRefresh={props.onRefresh} />
    </search>
  )
}

/** Reloads a list. The button stays enabled while the list loads, because a disabled button would lose the focus. */
export function RefreshButton(props: { label: string; loading: boolean; onRefresh: () => void }) {
  return (
    <button
      type="button"
      class="icon-button refresh"
      aria-label={props.label}
      title={props.label}
      aria-disabled={props.loading}
      onClick={() => {
        if (!props.loading) props.onRefresh()
      }}
    >
      <RefreshCw size={14} classList={{ spinner: props.loading }} />
    </button>
  )
}
