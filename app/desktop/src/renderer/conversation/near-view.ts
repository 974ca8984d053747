import { type Accessor, createContext } from 'solid-js'

/** True once the row has come near the view. Content that needs much memory is loaded only then. */
export const NearView = createContext<Accessor<boolean>>(() => true)
