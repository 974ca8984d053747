/** Whom the machine trusts beside those that Node knows, such as the authority of a company. */
import { execFile } from 'node:child_process'
import { readdir, readFile } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import tls, { createSecureContext, rootCertificates, type SecureContext } from 'node:tls'
import { promisify } from 'node:util'
import { windowsProgram } from '../../host/system-programs.ts'

const certificateErrors = /ISSUER_CERT|LEAF_SIGNATURE|SELF_SIGNED_CERT|CERT_UNTRUSTED/

/** Whether a connection has failed since nobody known vouches for the other side. */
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

/** The files and folders that the user's own programs are told of. */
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
  // Newer versions of Node ask the system by themselves.
  const { getCACertificates } = tls as typeof tls & { getCACertificates?(kind: 'system'): string[] }
  if (getCACertificates && process.platform !== 'linux') return getCACertificates('system').join('\n')
  const ask = async (command: string, args: string[]) => {
    const options = { maxBuffer: 64 * 1024 * 1024, windowsHide: true, timeout: 20_000 }
    return (await promisify(execFile)(command, args, options)).stdout
  }
  switch (process.platform) {
    case 'darwin':
      // Only an administrator adds to this one; everybody's own also holds what nobody has to trust.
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
