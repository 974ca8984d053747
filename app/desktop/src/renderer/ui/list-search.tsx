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

/** Above a list: what to look for in it, and a button that asks for it again. */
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

/** It keeps the focus while the list loads, which a disabled button would lose. */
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
