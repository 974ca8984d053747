/** Finds the certificates that this machine trusts in addition to those built into Node, such as those of a
 * company. */
import { execFile } from 'node:child_process'
import { readdir, readFile } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import tls, { createSecureContext, rootCertificates, type SecureContext } from 'node:tls'
import { promisify } from 'node:util'
import { windowsProgram } from '../../host/system-programs.ts'

const certificateErrors = /ISSUER_CERT|LEAF_SIGNATURE|SELF_SIGNED_CERT|CERT_UNTRUSTED/

/** True if a connection failed because this process does not trust the issuer of the server's certificate. */
export const isCertificateError = (error: unknown): boolean =>
  certificateErrors.test(String(((error as Error).cause as NodeJS.ErrnoException | undefined)?.code))

export async function machineTrust(): Promise<SecureContext> {
  const texts = await Promise.all([...namedFiles(), systemCertificates().catch(() => '')])
  const found = texts.flatMap(
    (text) => text.match(/-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g) ?? [],
  )
  return createSecureContext({ ca: [...rootCertificates, ...found] })
}

const textOf = (path: string) => readFile(path, 'latin1').catch(() => '')

/** Reads the certificates from the files and folders that are named in environment variables. Other programs use the
 * same variables. */
function namedFiles(): Promise<string>[] {
  const { SSL_CERT_FILE, NODE_EXTRA_CA_CERTS, SSL_CERT_DIR = '' } = process.env
  const folders = SSL_CERT_DIR.split(delimiter).filter(Boolean)
  return [
    ...[SSL_CERT_FILE, NODE_EXTRA_CA_CERTS].map((path) => (path ? textOf(path) : Promise.resolve(''))),
    ...folders.map(async (folder) => {
      const names = await readdir(folder).catch(() => [])
      return (await Promise.all(names.map((name) => textOf(join(folder, name))))).join('\n')
    }),
  ]
}

const linuxBundles = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/ssl/ca-bundle.pem',
  '/etc/ssl/cert.pem',
]

const asPem = `Get-ChildItem Cert:\\LocalMachine\\Root, Cert:\\CurrentUser\\Root | ForEach-Object {
  '-----BEGIN CERTIFICATE-----'; [Convert]::ToBase64String($_.RawData, 'InsertLineBreaks'); '-----END CERTIFICATE-----' }`

async function systemCertificates(): Promise<string> {
  // Newer versions of Node can read the system's certificates themselves.
  const { getCACertificates } = tls as typeof tls & { getCACertificates?(kind: 'system'): string[] }
  if (getCACertificates && process.platform !== 'linux') return getCACertificates('system').join('\n')
  const ask = async (command: string, args: string[]) => {
    const options = { maxBuffer: 64 * 1024 * 1024, windowsHide: true, timeout: 20_000 }
    return (await promisify(execFile)(command, args, options)).stdout
  }
  switch (process.platform) {
    case 'darwin':
      // Read only the system keychain, to which only administrators can add certificates. A user's own keychain also
      // contains untrusted certificates.
      return ask('/usr/bin/security', ['find-certificate', '-a', '-p', '/Library/Keychains/System.keychain'])
    case 'win32':
      return ask(windowsProgram('WindowsPowerShell\\v1.0\\powershell.exe'), [
        '-NoProfile',
        '-NonInteractive',
        '-Command',
        asPem,
      ])
    default:
      return (await Promise.all(linuxBundles.map(textOf))).join('\n')
  }
}
