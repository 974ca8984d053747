// Creates the folder with `quillmere-remote-exec`, the program with which agents run shell commands on the SSH host of
// their task.
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type BuildOptions, build } from 'esbuild'
import { compileProgram, csharpCompiler } from '../csharp.ts'
import { root } from '../prepare.mjs'

const name = 'quillmere-remote-exec'
const runnable = { mode: 0o755 }

export async function buildRemoteExec(folder: string, options: BuildOptions): Promise<void> {
  const client = join(root, 'app', 'desktop', 'src', 'main', 'workspace', 'remote-exec', 'command.ts')
  await build({ ...options, entryPoints: [client], outfile: join(folder, 'command.cjs') })
  // MSYS_NO_PATHCONV is for Git's shell on Windows: without it, that shell changes arguments that look like paths when
  // it starts a Windows program.
  writeFileSync(
    join(folder, name),
    `#!/bin/sh
export MSYS_NO_PATHCONV=1
exec "$QUILLMERE_REMOTE_EXEC_NODE" "$QUILLMERE_REMOTE_EXEC_CLIENT" "$@"
`,
    runnable,
  )
  // biome-ignore lint/suspicious/noTemplateCurlyInString: for the shell
  writeFileSync(join(folder, 'path.sh'), 'export PATH="${QUILLMERE_REMOTE_EXEC_CLIENT%/*}:$PATH"\n')
  if (process.platform !== 'win32') return
  if (existsSync(csharpCompiler))
    compileProgram(join(import.meta.dirname, `${name}.cs`), join(folder, `${name}.exe`), ['/target:exe'])
  else
    writeFileSync(
      join(folder, `${name}.cmd`),
      '@echo off\r\n"%QUILLMERE_REMOTE_EXEC_NODE%" "%QUILLMERE_REMOTE_EXEC_CLIENT%" %*\r\n',
    )
}
