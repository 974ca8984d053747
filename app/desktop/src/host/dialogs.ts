import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, sep } from 'node:path'
import { systemPrograms } from './system-programs.ts'

/** A question to the user, mostly about a file or folder, or what they have to be told. */
export interface Question {
  kind: 'folder' | 'open' | 'save' | 'failure' | 'question'
  title: string
  /** Where to begin. */
  folder?: string
  /** Proposed for the file; of a failure and a question the whole text. */
  name?: string
  /** Of the images to choose from, without their dot. Any file if there are none. */
  extensions?: string[]
}

interface Program {
  args: string[]
  env?: Record<string, string>
  missing?: string
}

/** Some dialogs refuse to begin in a folder that is missing, and others begin anywhere then. */
export function nearestFolder(folder: string): string {
  return existsSync(folder) || dirname(folder) === folder ? folder : nearestFolder(dirname(folder))
}

/** Tells why the application does not start. Resolves when the user has read it, or when it cannot be shown. */
export async function showFailure(text: string): Promise<void> {
  try {
    await askForPath({ kind: 'failure', title: 'Quillmere', name: text })
  } catch {
    // Whoever has no zenity has one of these, or none of them.
    for (const [program, ...args] of [
      ['kdialog', '--error'],
      ['notify-send', 'Quillmere'],
      ['xmessage'],
    ] as const)
      if (await new Promise((shown) => execFile(program, [...args, text], (error) => shown(!error)))) return
  }
}

/** Whoever cancels, or cannot be asked, has not agreed. */
export const showConfirmDialog = (text: string): Promise<boolean> =>
  askForPath({ kind: 'question', title: 'Quillmere', name: text }).then(Boolean, () => false)

/** Shows the system's own dialog. Resolves with the chosen path, null when the user cancels or `closing` aborts. */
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
      // Code 1 says "cancelled" as well as "no display".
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
    // Without the separator the dialog opens the folder above.
    args.push('--directory', `--filename=${folder}${folder.endsWith(sep) ? '' : sep}`)
  else if (extensions.length) args.push(`--file-filter=Images | ${extensions.map(anyCase).join(' ')}`)
  if (kind === 'save') args.push('--save', '--confirm-overwrite', `--filename=${join(homedir(), name)}`)
  return {
    args,
    missing: 'Choosing a file or folder needs the program "zenity". Please install it.',
  }
}

/** A pattern that also finds "photo.JPG": "*.[jJ][pP][gG]". */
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
    // Through the environment nothing needs quoting.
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
