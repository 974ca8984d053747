/** Decodes Base64 to text in UTF-8. */

export function decodeBase64Text(text: string): string {
  const characters = atob(text)
  const bytes = new Uint8Array(characters.length)
  for (let index = 0; index < bytes.length; index++) bytes[index] = characters.charCodeAt(index)
  return new TextDecoder().decode(bytes)
}

/** Maximum bytes per call. All browsers accept this many function arguments. */
const BYTES_AT_ONCE = 32 * 1024

export function encodeBase64Text(text: string): string {
  const bytes = new TextEncoder().encode(text)
  let characters = ''
  for (let start = 0; start < bytes.length; start += BYTES_AT_ONCE)
    // Use `apply`, because spreading the array takes five times as long.
    characters += String.fromCharCode.apply(null, bytes.subarray(start, start + BYTES_AT_ONCE) as never)
  return btoa(characters)
}
