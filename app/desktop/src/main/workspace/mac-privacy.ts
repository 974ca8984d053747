/** Adds the name of the macOS privacy setting that may have caused a failure to the line with the error. macOS denies
 * access to files and to the local network without asking the user. */
export function namePrivacySetting(text: string): string {
  if (process.platform !== 'darwin') return text
  const isOfHost = /^ssh \S+ git /.test(text)
  const named = isOfHost ? text : addSetting(text, /^.*operation not permitted.*/im, 'Full Disk Access')
  return addSetting(named, /^.*no route to host.*/im, 'Local Network')
}

const addSetting = (text: string, line: RegExp, setting: string) =>
  text.replace(line, `$& (macOS may have blocked it: see System Settings, Privacy & Security, ${setting}.)`)
