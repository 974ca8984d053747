// Works around file operations that hang in Node's thread pool. A new file operation each second wakes the threads,
// which then also process the operations that are left in their queue.
import { stat } from 'node:fs'

setInterval(() => stat('.', () => {}), 1000).unref()
