/** Links wiki pages that the agent names in its answers. */
import { normalizeWikiPath } from '@quillmere/domain/wiki-paths'
import { decoded } from './document/reference.ts'

/** Returns the wiki path in a citation such as "origin/main:.quillmere/wiki/design/a.md:12". */
export const citedPath = (citation: string): string =>
  normalizeWikiPath((decoded(citation) ?? citation).replace(/^.*(?=\.quillmere\/wiki\/)/s, '')).replace(
    /[?#].*$|(?<![.,;:!?])(:\d+)?([:-]\d+)?[.,;:!?]*$/s,
    '',
  )

/** Matches the pieces of an answer. Pieces without citations come first: fenced code, links and addresses. Then
 * inline code and words, which can be citations. */
const PIECES =
  /^[ \t]*(?<fence>```|~~~).*?(?:^[ \t]*\k<fence>|(?!.))|\[[^\]\n]{0,300}\]\([^)\n]{0,1000}\)|https?:\S+|`(?<code>[^`\n]+)`|(?<word>[^\s`"'<>()[\]{}*|，。、；：！？（）「」《》“”]{1,500})/gms

/** Converts citations of existing pages to links. */
export const linkCitations = (answer: string, isPage: (path: string) => boolean): string =>
  answer.replace(PIECES, (piece, ...match) => {
    const { code, word } = match.at(-1) as { code?: string; word?: string }
    const path = citedPath(code ?? word ?? '')
    return path && isPage(path) ? `[${piece}](<${encodeURI(path)}>)` : piece
  })
