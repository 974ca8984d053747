/** Pages that the agent names in its answers. */
import { normalizeWikiPath } from '@quillmere/domain/wiki-paths'
import { decoded } from './document/reference.ts'

/** The wiki path in a citation such as "origin/main:.quillmere/wiki/design/a.md:12". */
export const citedPath = (citation: string): string =>
  normalizeWikiPath((decoded(citation) ?? citation).replace(/^.*(?=\.quillmere\/wiki\/)/s, '')).replace(
    /[?#].*$|(?<![.,;:!?])(:\d+)?([:-]\d+)?[.,;:!?]*$/s,
    '',
  )

/** What holds no citations: code between fences, links and addresses. Then code in a line, and words. */
const PIECES =
  /^[ \t]*(?<fence>```|~~~).*?(?:^[ \t]*\k<fence>|(?!.))|\[[^\]\n]{0,300}\]\([^)\n]{0,1000}\)|https?:\S+|`(?<code>[^`\n]+)`|(?<word>[^\s`"'<>()[\]{}*|，。、；：！？（）「」《》“”]{1,500})/gms

/** Makes links of the pages that an answer names. */
export const linkCitations = (answer: string, isPage: (path: string) => boolean): string =>
  answer.replace(PIECES, (piece, ...match) => {
    const { code, word } = match.at(-1) as { code?: string; word?: string }
    const path = citedPath(code ?? word ?? '')
    return path && isPage(path) ? `[${piece}](<${encodeURI(path)}>)` : piece
  })
