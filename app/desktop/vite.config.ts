import { join } from 'node:path'
import { defineConfig } from 'vite'
import solid from 'vite-plugin-solid'

export default defineConfig({
  root: join(import.meta.dirname, 'src', 'renderer'),
  plugins: [solid()],
  // The window is always a current browser, and its files come from the disk.
  build: {
    target: 'chrome120',
    modulePreload: false,
    // Which rule wins must not hang on what is loaded first.
    cssCodeSplit: false,
    reportCompressedSize: false,
    chunkSizeWarningLimit: 4000,
    // On a busy machine it would tell whoever starts the application how long each plugin took.
    rolldownOptions: { checks: { bundlerTimings: false } },
  },
})
