import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, sep } from 'node:path'
import { systemPrograms } from './system-programs.ts'

/** A dialog to show: a file or folder picker, a question or an error message. */
export interface Question {
  kind: 'folder' | 'open' | 'save' | 'failure' | 'question'
  title: string
  /** The folder that the dialog shows first. */
  folder?: string
  /** Suggested file name. For an error message or a question, the whole text to show. */
  name?: string
  /** Allowed image extensions, without the dot. If there are none, any file can be chosen. */
  extensions?: string[]
}

interface Program {
  args: string[]
  env?: Record<string, string>
  missing?: string
}

/** Returns the folder or its nearest existing parent. Without this, some dialogs would not open if the folder is
 * missing, and others would show an arbitrary folder. */
export function nearestFolder(folder: string): string {
  return existsSync(folder) || dirname(folder) === folder ? folder : nearestFolder(dirname(folder))
}

/** Shows why the application does not start. Resolves when the user has closed the message, or if no program can show
 * it. */
export async function showFailure(text: string): Promise<void> {
  try {
    await askForPath({ kind: 'failure', title: 'Quillmere', name: text })
  } catch {
    // Try other programs if zenity is missing. They may be missing, too.
    for (const [program, ...args] of [
      ['kdialog', '--error'],
      ['notify-send', 'Quillmere'],
      ['xmessage'],
    ] as const)
      if (await new Promise((shown) => execFile(program, [...args, text], (error) => shown(!error)))) return
  }
}

/** Asks the user to confirm. Resolves to false if the user cancels or the dialog cannot be shown. */
export const showConfirmDialog = (text: string): Promise<boolean> =>
  askForPath({ kind: 'question', title: 'Quillmere', name: text }).then(Boolean, () => false)

/** Shows one of the system's own dialogs. Resolves to the chosen path, or to null if the user cancels or `closing`
 * aborts. */
export function askForPath(question: Question, closing?: AbortSignal): Promise<string | null> {
  const command = systemPrograms.dialog
  const { args, env, missing } = programs[process.platform]?.(question) ?? zenity(question)
  return new Promise((resolve, reject) => {
    const options = { env: { ...process.env, ...env }, signal: closing, maxBuffer: 1024 * 1024 }
    execFile(command, args, options, (error, output, errorOutput) => {
      const path = output.replace(/\r?\n$/, '')
      if (!error) resolve(path || (question.kind === 'question' ? 'yes' : null))
      else if (closing?.aborted) resolve(null)
      else if (error.code === 'ENOENT') reject(new Error(missing ?? `${command} is missing.`))
      // zenity exits with code 1 if the user cancels, but also if there is no display.
      else if (errorOutput.includes('cannot open display'))
        reject(new Error('There is no display to show a dialog on.'))
      else if (command === 'zenity' && error.code === 1) resolve(null)
      else reject(new Error(errorOutput.trim() || error.message))
    })
  })
}

function zenity({ kind, title, folder = '', name = '', extensions = [] }: Question): Program {
  if (kind === 'failure') return { args: ['--error', '--no-markup', `--title=${title}`, `--text=${name}`] }
  if (kind === 'question')
    return { args: ['--question', '--no-markup', `--title=${title}`, `--text=${name}`] }
  const args = ['--file-selection', `--title=${title}`]
  if (kind === 'folder')
    // Without the trailing separator, the dialog would open the parent folder.
    args.push('--directory', `--filename=${folder}${folder.endsWith(sep) ? '' : sep}`)
  else if (extensions.length) args.push(`--file-filter=Images | ${extensions.map(anyCase).join(' ')}`)
  if (kind === 'save') args.push('--save', '--confirm-overwrite', `--filename=${join(homedir(), name)}`)
  return {
    args,
    missing: 'Choosing a file or folder needs the program "zenity". Please install it.',
  }
}

/** Returns a pattern that matches an extension in any letter case, such as "*.[jJ][pP][gG]". */
const anyCase = (extension: string) =>
  `*.${extension.replace(/[a-z]/gi, (letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`)}`

const programs: Partial<Record<NodeJS.Platform, (question: Question) => Program>> = {
  darwin: ({ kind, title, folder = '', name = '', extensions = [] }) => ({
    args: ['-l', 'JavaScript', '-e', appleScript, kind, title, folder, name, extensions.join()],
  }),
  win32: ({ kind, title, folder = '', name = '', extensions = [] }) => ({
    args: [
      ...['-NoProfile', '-NonInteractive', '-STA', '-EncodedCommand'],
      Buffer.from(powerShellScript, 'utf16le').toString('base64'),
    ],
    // Pass the values as environment variables, which need no quoting in the script.
    env: {
      DLG_KIND: kind,
      DLG_TITLE: title,
      DLG_DIR: folder,
      DLG_NAME: name,
      DLG_EXTS: extensions.join(),
    },
  }),
}

const appleScript = `function run([kind, title, dir, name, exts]) {
  const app = Application.currentApplication(); app.includeStandardAdditions = true; app.activate()
  if (kind === 'failure') { app.displayAlert(title, { message: name, as: 'critical' }); return '' }
  if (kind === 'question') { app.displayDialog(name, { withTitle: title }); return '' }
  const at = dir ? { defaultLocation: Path(dir) } : {}
  try {
    const p = kind === 'folder' ? app.chooseFolder({ withPrompt: title, ...at })
      : kind === 'open' ? app.chooseFile({ withPrompt: title, ofType: exts.split(','), ...at })
      : app.chooseFileName({ withPrompt: title, defaultName: name, ...at })
    return p.toString()
  } catch (e) { if (e.errorNumber === -128) return ''; throw e }
}`

const powerShellScript = `$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
Add-Type -AssemblyName System.Windows.Forms
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false }
if ($env:DLG_KIND -eq 'failure') { [void][System.Windows.Forms.MessageBox]::Show($owner, $env:DLG_NAME, $env:DLG_TITLE, 'OK', 'Error'); exit }
$exts = ($env:DLG_EXTS -split ',' | ForEach-Object { "*.$_" }) -join ';'
$filter = if ($env:DLG_EXTS) { "Images|$exts" } else { '*.*|*.*' }
if ($env:DLG_KIND -eq 'folder') {
  $d = New-Object System.Windows.Forms.FolderBrowserDialog -Property @{ Description = $env:DLG_TITLE; SelectedPath = $env:DLG_DIR; ShowNewFolderButton = $true }
} elseif ($env:DLG_KIND -eq 'open') {
  $d = New-Object System.Windows.Forms.OpenFileDialog -Property @{ Title = $env:DLG_TITLE; InitialDirectory = $env:DLG_DIR; Filter = "Images|$exts" }
} else {
  $d = New-Object System.Windows.Forms.SaveFileDialog -Property @{ Title = $env:DLG_TITLE; InitialDirectory = $env:DLG_DIR; FileName = $env:DLG_NAME; Filter = $filter }
}
if ($d.ShowDialog($owner) -eq 'OK') { if ($env:DLG_KIND -eq 'folder') { [Console]::Write($d.SelectedPath) } else { [Console]::Write($d.FileName) } }`
