// Works around file operations that hang in Node's thread pool: any new operation wakes the threads, which then also
// process the operations left in their queue.
import { stat } from 'node:fs'

setInterval(() => stat('.', () => {}), 1000).unref()
