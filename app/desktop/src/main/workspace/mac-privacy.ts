/** Names the setting of macOS that may be the reason of a failure, in the line that tells of it: the system refuses both
 * without a question. */
export function namePrivacySetting(text: string): string {
  if (process.platform !== 'darwin') return text
  const isOfHost = /^ssh \S+ git /.test(text)
  const named = isOfHost ? text : addSetting(text, /^.*operation not permitted.*/im, 'Full Disk Access')
  return addSetting(named, /^.*no route to host.*/im, 'Local Network')
}

const addSetting = (text: string, line: RegExp, setting: string) =>
  text.replace(line, `$& (macOS may have blocked it: see System Settings, Privacy & Security, ${setting}.)`)
