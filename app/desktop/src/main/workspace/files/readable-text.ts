import { isUtf8 } from 'node:buffer'
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

const lineEnd = 10

/** Decodes text for display only. On a Chinese system, lines that are not valid UTF-8 are decoded as GBK, which older
 * files use. Decoding line by line matters for diffs: they show both encodings after a file was saved as UTF-8. */
export async function readableText(bytes: Buffer): Promise<string> {
  if (isUtf8(bytes) || !(await isSystemChinese())) return bytes.toString('utf8')
  const gbk = new TextDecoder('gb18030')
  let text = ''
  for (let start = 0; start < bytes.length; ) {
    const end = bytes.indexOf(lineEnd, start) + 1 || bytes.length
    const line = bytes.subarray(start, end)
    text += isUtf8(line) ? line.toString('utf8') : gbk.decode(line)
    start = end
  }
  return text
}

async function isSystemChinese(): Promise<boolean> {
  const { LC_ALL, LANG } = process.env
  const known = LC_ALL || LANG || Intl.DateTimeFormat().resolvedOptions().locale
  // An application that was started from the Dock has no locale variables.
  const locale = process.platform === 'darwin' ? await macLocale().catch(() => known) : known
  return /^zh[-_](CN|SG|Hans)/.test(locale)
}

/** Returns a locale such as "zh-Hans_CN", as the user has chosen it in the system's settings. */
export const macLocale = async (): Promise<string> =>
  (await promisify(execFile)('defaults', ['read', '-g', 'AppleLocale'])).stdout
