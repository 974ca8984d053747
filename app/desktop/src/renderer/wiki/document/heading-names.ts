/** The names by which links reach the headings of a document, as code hosts make them. */
export function headingNames(headings: readonly string[]): string[] {
  const names = headings.map((heading) =>
    heading
      .trim()
      .toLowerCase()
      .replace(/[^\p{L}\p{M}\p{N}\p{Pc}\s-]/gu, '')
      .replace(/\s/g, '-'),
  )
  return names.map((name, index) => {
    const earlier = names.slice(0, index).filter((other) => other === name).length
    return earlier ? `${name}-${earlier}` : name
  })
}
