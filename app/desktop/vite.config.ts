import { join } from 'node:path'
import { defineConfig, type Plugin } from 'vite'
import solid from 'vite-plugin-solid'

export default defineConfig({
  root: join(import.meta.dirname, 'src', 'renderer'),
  plugins: [solid(), styleInPage()],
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

/** The window shows nothing before it has the rules, so they come with the page and not after it. */
function styleInPage(): Plugin {
  return {
    name: 'style-in-page',
    transformIndexHtml: {
      order: 'post',
      handler(html, { bundle = {} }) {
        return html.replace(/<link rel="stylesheet"[^>]* href="\/([^"]+)">/, (link, file) => {
          const style = bundle[file]
          if (style?.type !== 'asset') return link
          delete bundle[file]
          return `<style>${style.source}</style>`
        })
      },
    },
  }
}
