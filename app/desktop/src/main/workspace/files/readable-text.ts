import { isUtf8 } from 'node:buffer'
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

const lineEnd = 10

/** The text of a file for somebody who only reads it. In China older ones are in GBK, and one diff can show a line before
 * and after somebody has saved the file anew. */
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
  // A program that was started from the Dock has no such variables.
  const locale = process.platform === 'darwin' ? await macLocale().catch(() => known) : known
  return /^zh[-_](CN|SG|Hans)/.test(locale)
}

/** Returns a locale such as "zh-Hans_CN", as the user has chosen it in the system's settings. */
export const macLocale = async (): Promise<string> =>
  (await promisify(execFile)('defaults', ['read', '-g', 'AppleLocale'])).stdout
