/** Returns the text whose UTF-8 bytes are encoded in Base64. */

export function decodeBase64Text(text: string): string {
  const characters = atob(text)
  const bytes = new Uint8Array(characters.length)
  for (let index = 0; index < bytes.length; index++) bytes[index] = characters.charCodeAt(index)
  return new TextDecoder().decode(bytes)
}

/** Number of bytes converted in one call. Each byte is an argument of a function, and all browsers accept this many
 * arguments. */
const CHUNK_BYTES = 32 * 1024

export function encodeBase64Text(text: string): string {
  const bytes = new TextEncoder().encode(text)
  let characters = ''
  for (let start = 0; start < bytes.length; start += CHUNK_BYTES)
    // Use `apply`, because spreading the array takes five times as long.
    characters += String.fromCharCode.apply(null, bytes.subarray(start, start + CHUNK_BYTES) as never)
  return btoa(characters)
}
