import { createSignal, onCleanup } from 'solid-js'

const COPIED_MS = 1200

/** Copies texts, and tells for a moment which one was copied last, by its name where it has one. Empty for none. */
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
