/** In its answers, the agent names the wiki pages that it has used. These functions turn such names into links. */
import { normalizeWikiPath } from '@quillmere/domain/wiki-paths'
import { decoded } from './document/reference.ts'

/** Returns the path of the page that a text names: "design/a.md" for "origin/main:.quillmere/wiki/design/a.md:12". */
export const citedPath = (citation: string): string =>
  normalizeWikiPath((decoded(citation) ?? citation).replace(/^.*(?=\.quillmere\/wiki\/)/s, '')).replace(
    /[?#].*$|(?<![.,;:!?])(:\d+)?([:-]\d+)?[.,;:!?]*$/s,
    '',
  )

/** Splits an answer into pieces. Code blocks, existing links and web addresses are matched first: no links are added
 * in them. The other pieces are inline code and single words, which can name a wiki page. */
const PIECES =
  /^[ \t]*(?<fence>```|~~~).*?(?:^[ \t]*\k<fence>|(?!.))|\[[^\]\n]{0,300}\]\([^)\n]{0,1000}\)|https?:\S+|`(?<code>[^`\n]+)`|(?<word>[^\s`"'<>()[\]{}*|，。、；：！？（）「」《》“”]{1,500})/gms

/** Returns the answer with links to the existing wiki pages that it names. */
export const linkCitations = (answer: string, isPage: (path: string) => boolean): string =>
  answer.replace(PIECES, (piece, ...match) => {
    const { code, word } = match.at(-1) as { code?: string; word?: string }
    const path = citedPath(code ?? word ?? '')
    return path && isPage(path) ? `[${piece}](<${encodeURI(path)}>)` : piece
  })
