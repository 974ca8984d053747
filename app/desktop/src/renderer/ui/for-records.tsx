import { type Accessor, createMemo, For, type JSX } from 'solid-js'

interface ForRecordsProps<Item> {
  each: readonly Item[]
  fallback?: JSX.Element
  children: (record: Accessor<Item>) => JSX.Element
}

/** Like Solid's `For`, but with one element per record id. When a newer version of a record arrives, its element is
 * updated and keeps the focus. `For` would replace the element. */
export function ForRecords<Item extends { id: string }>(props: ForRecordsProps<Item>) {
  const records = createMemo(() => new Map(props.each.map((record) => [record.id, record])))
  const ids = createMemo(() => [...records().keys()])
  return (
    <For each={ids()} fallback={props.fallback}>
      {(id) => props.children(() => records().get(id)!)}
    </For>
  )
}
