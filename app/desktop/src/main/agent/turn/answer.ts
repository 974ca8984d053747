/** What has to stand between an answer so far and a new paragraph, for Markdown to show one. */
export function markdownParagraphBoundary(answer: string): string {
  if (answer.endsWith('\n\n')) return ''
  return answer.endsWith('\n') ? '\n' : '\n\n'
}
