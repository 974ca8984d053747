import { createSignal, onCleanup } from 'solid-js'

const COPIED_MS = 1200

/** Copies texts to the clipboard and tells for a moment which one was copied. `copied` then returns the name passed
 * to `copy`, or the text itself if no name was passed. Otherwise it returns an empty string. */
export function createCopy() {
  const [copied, setCopied] = createSignal('')
  let timer: ReturnType<typeof setTimeout> | undefined
  onCleanup(() => clearTimeout(timer))
  return {
    copied,
    async copy(text: string, name = text): Promise<void> {
      try {
        await navigator.clipboard.writeText(text)
        clearTimeout(timer)
        setCopied(name)
        timer = setTimeout(() => setCopied(''), COPIED_MS)
      } catch {
        setCopied('')
      }
    },
  }
}
