// Any further work wakes the threads that read files, and they then take what was left in their queue.
import { stat } from 'node:fs'

setInterval(() => stat('.', () => {}), 1000).unref()
