import { type Accessor, createContext } from 'solid-js'

/** Whether the reader of a list has come near to this row. What takes much memory waits for it. */
export const NearView = createContext<Accessor<boolean>>(() => true)
