/**
 * Makes the DOM node `shown` equal to `next` and changes only what differs. Text that has grown is extended in place,
 * so that selections and scroll positions survive.
 */
export function morphNode(shown: ChildNode, next: ChildNode): void {
  if (shown.isEqualNode(next)) return
  if (shown instanceof Text && next instanceof Text) continueText(shown, next.data)
  else if (shown instanceof Element && next instanceof Element && haveSameAttributes(shown, next)) {
    const nodes = [...next.childNodes]
    nodes.forEach((node, index) => {
      const old = shown.childNodes[index]
      if (old) morphNode(old, node)
      else shown.append(node)
    })
    while (shown.childNodes.length > nodes.length) shown.lastChild!.remove()
  } else shown.replaceWith(next)
}

function continueText(text: Text, next: string): void {
  if (next.startsWith(text.data)) text.appendData(next.slice(text.length))
  else text.data = next
}

const haveSameAttributes = (one: Element, other: Element): boolean =>
  one.cloneNode(false).isEqualNode(other.cloneNode(false))
