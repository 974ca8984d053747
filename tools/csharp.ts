import { execFileSync } from 'node:child_process'
import { join } from 'node:path'

/** Path of the C# compiler that is part of Windows. It supports C# 5. */
export const csharpCompiler = join(
  process.env.SystemRoot ?? '',
  ...['Microsoft.NET', 'Framework', 'v4.0.30319', 'csc.exe'],
)

export function compileProgram(source: string, program: string, options: string[]): void {
  execFileSync(csharpCompiler, ['/nologo', ...options, `/out:${program}`, source], { stdio: 'inherit' })
}
