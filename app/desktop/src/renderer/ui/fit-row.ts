import { onCleanup, onMount } from 'solid-js'

/** Keeps a row on one line, whatever its texts, font and width. While the row is too wide, its elements with
 * `data-spare` are hidden, those with the lowest number first. */
export function fitRow(row: HTMLElement): void {
  const fit = () => {
    const words = [...row.querySelectorAll('[data-spare]')]
    const numberOf = (word: Element) => Number(word.getAttribute('data-spare'))
    const steps = [...new Set(words.map(numberOf))].sort((one, other) => one - other)
    for (const word of words) word.removeAttribute('hidden')
    for (const step of steps) {
      if (naturalWidth(row) <= row.clientWidth) return
      for (const word of words) word.toggleAttribute('hidden', numberOf(word) <= step)
    }
  }
  const size = new ResizeObserver(fit)
  const content = new MutationObserver(fit)
  onMount(() => {
    size.observe(row)
    content.observe(row, { childList: true, subtree: true, characterData: true })
  })
  onCleanup(() => {
    size.disconnect()
    content.disconnect()
  })
}

function naturalWidth(row: HTMLElement): number {
  row.style.width = 'max-content'
  const { clientWidth } = row
  row.style.width = ''
  return clientWidth
}
