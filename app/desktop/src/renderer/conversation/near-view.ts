import { type Accessor, createContext } from 'solid-js'

/**
 * Context that tells the content of a message whether its row has come near the visible area. Content that needs much
 * memory, such as images, is loaded only then.
 */
export const NearView = createContext<Accessor<boolean>>(() => true)
