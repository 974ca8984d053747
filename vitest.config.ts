import { fileURLToPath } from 'node:url'
import solid from 'vite-plugin-solid'
import { defineConfig } from 'vitest/config'

// A lost wake-up in the C library of some systems can leave a worker waiting for a file for ever.
const execArgv = ['--import', fileURLToPath(new URL('tools/wake-file-threads.mjs', import.meta.url))]
const page = 'app/desktop/src/renderer/**/*.test.{ts,tsx}'

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'node',
          execArgv,
          include: [
            'packages/**/*.test.ts',
            'services/**/*.test.ts',
            'app/desktop/**/*.test.ts',
            'tools/**/*.test.ts',
          ],
          exclude: ['**/node_modules/**', '**/dist/**', page],
          testTimeout: 20_000,
          // Whole repositories are removed at the end.
          hookTimeout: 60_000,
        },
      },
      {
        // Solid's server build is what Node would get; the page's own build is the one to test.
        plugins: [solid()],
        resolve: { conditions: ['browser', 'development'] },
        test: {
          name: 'page',
          execArgv,
          include: [page],
          environment: 'node',
          server: { deps: { inline: [/solid-js/] } },
        },
      },
      {
        // Whole journeys through the built application, in a real browser.
        test: {
          name: 'journeys',
          execArgv,
          include: ['tests/**/*.test.ts'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          // The default of one second is short for a browser on a busy machine.
          expect: { poll: { timeout: 20_000 } },
        },
      },
    ],
  },
})
