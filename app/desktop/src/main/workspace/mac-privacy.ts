/** Adds the name of a macOS privacy setting to an error message, if that setting may be the cause. macOS can deny an
 * application access to files or to the local network without telling the user. */
export function namePrivacySetting(text: string): string {
  if (process.platform !== 'darwin') return text
  const isOfHost = /^ssh \S+ git /.test(text)
  const named = isOfHost ? text : addSetting(text, /^.*operation not permitted.*/im, 'Full Disk Access')
  return addSetting(named, /^.*no route to host.*/im, 'Local Network')
}

const addSetting = (text: string, line: RegExp, setting: string) =>
  text.replace(line, `$& (macOS may have blocked it: see System Settings, Privacy & Security, ${setting}.)`)
