import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { findBrowser } from '../../app/desktop/src/host/find-browser.mjs'
import { root } from '../../tools/prepare.mjs'

/** Shell scripts that take the place of programs of macOS, by name. Each call is logged in one line. */
const programs = {
  open: `printf '%s\\n' "$*" >> open.log`,
  // The arguments of the file dialog are: -l JavaScript -e SCRIPT KIND TITLE FOLDER NAME EXTENSIONS
  osascript: `shift 4
printf '%s\\n' "$*" >> osascript.log
if [ -n "$3" ] && [ ! -e "$3" ]; then
  echo "execution error: Error: Error: Can't convert types. (-1700)" >&2
  exit 1
fi
until mv answer taken 2>/dev/null; do
  [ -e open ] || exit 1
  sleep 0.05
done
cat taken`,
}

const isMac = `const os = require('node:os')
Object.defineProperty(process, 'platform', { value: 'darwin' })
os.platform = () => 'darwin'
os.type = () => 'Darwin'
`

/** Makes the application behave as on a Mac, where the browser keeps running without a window. */
export function likeMac() {
  const folder = mkdtempSync(join(tmpdir(), 'mac-'))
  const script = (name: string, body: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\n${body}\n`, { mode: 0o755 })
  for (const [name, body] of Object.entries(programs)) script(name, `cd '${folder}'\n${body}`)
  // On Linux, the browser keeps running without a window only with a flag for tests. That flag does not work together
  // with --disable-extensions.
  script(
    'browser',
    `for flag; do
  shift
  [ "$flag" = --disable-extensions ] || set -- "$@" "$flag"
done
exec '${findBrowser()}' --keep-alive-for-test "$@"`,
  )
  writeFileSync(join(folder, 'is-mac.cjs'), isMac)
  const platform = `${process.platform}-${process.arch}`
  const codex = join(root, 'node_modules', '@openai', `codex-${platform}`, 'vendor')
  return {
    env: {
      NODE_OPTIONS: `--require=${join(folder, 'is-mac.cjs')}`,
      PATH: `${folder}${delimiter}${process.env.PATH}`,
      QUILLMERE_BROWSER: join(folder, 'browser'),
      QUILLMERE_CODEX_BINARY: join(codex, readdirSync(codex)[0]!, 'bin', 'codex'),
    },
    /** Makes the next file dialog return this path. */
    answerDialog(path: string): void {
      writeFileSync(join(folder, 'new'), `${path}\n`)
      renameSync(join(folder, 'new'), join(folder, 'answer'))
    },
    calls(name: keyof typeof programs): string[] {
      const log = join(folder, `${name}.log`)
      return existsSync(log) ? readFileSync(log, 'utf8').trim().split('\n') : []
    },
    remove: () => rmSync(folder, { recursive: true }),
  }
}
