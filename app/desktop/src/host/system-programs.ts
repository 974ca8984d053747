/** The system's own programs, for what it does itself. Windows looks for a bare name in the current folder first, where
 * a repository may hold a program of that name, so there they are called by their full paths. */
import { win32 } from 'node:path'

interface SystemPrograms {
  /** Opens the web or mail address that follows as the last argument. */
  openAddress: [command: string, ...args: string[]]
  /** Shows a dialog, each in its own language. */
  dialog: string
  /** On macOS not the one of GNU, which cannot read what the system's own packs. */
  tar: string
}

/** A program that every Windows brings along. */
export const windowsProgram = (name: string): string =>
  win32.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', name)

const programs: Partial<Record<NodeJS.Platform, SystemPrograms>> = {
  darwin: { openAddress: ['open'], dialog: 'osascript', tar: '/usr/bin/tar' },
  win32: {
    openAddress: [windowsProgram('rundll32.exe'), 'url.dll,FileProtocolHandler'],
    dialog: windowsProgram('WindowsPowerShell\\v1.0\\powershell.exe'),
    tar: windowsProgram('tar.exe'),
  },
}

export const systemPrograms: SystemPrograms = programs[process.platform] ?? {
  openAddress: ['xdg-open'],
  dialog: 'zenity',
  tar: 'tar',
}
