import { withoutUrlCredentials } from '@quillmere/domain/secrets'
import type { WikiChatStartInput } from '@quillmere/domain/wiki-chat'
import { wikiTreeRoot } from '@quillmere/domain/wiki-paths'
import { shellQuoteForRemoteCommand } from '../workspace/shell-quote.ts'

const MAX_DIRECTORIES = 32

/** Replaces line breaks in a value that comes from outside, so that the value cannot add lines to the prompt. */
const line = (value: string | undefined) => (value ?? '').replace(/[\r\n\t]+/g, ' ').trim()

/** Returns the whole prompt for a question about the wiki. The agent gets it without Quillmere's instructions for
 * tasks. */
export function buildWikiChatPrompt(input: WikiChatStartInput): string {
  const directories = [...new Set((input.wikiDirectories ?? []).map(line))]
    .filter(Boolean)
    .slice(0, MAX_DIRECTORIES)
  const branch = line(input.branch)
  // Agents copy the commands in this prompt and run them, so quote the branch: its name may be "a;touch${IFS}x".
  const argument = /^[\w./-]+$/.test(branch) ? branch : shellQuoteForRemoteCommand(branch)
  return `This is a Quillmere project WIKI Q&A request.
Answer the question by inspecting the selected remote branch in the local bare Git cache.
This is read-only analysis. Do not modify files, create commits, switch branches, or update the wiki.
Do not assume the selected document contains the answer. Read only the files needed for the question.
Wiki documents may be Markdown or HTML and may reference local assets under ${wikiTreeRoot}/assets.

Repository context:
- Project ID: ${line(input.projectId)}
- Project: ${line(input.projectName)}
- Repository URL: ${withoutUrlCredentials(line(input.repositoryUrl)) || 'not configured'}
- Bare Git cache: ${line(input.repositoryPath)}
- Remote branch: ${branch}
- Wiki root: ${wikiTreeRoot}
- Wiki directories: ${directories.join(', ') || 'none'}
- Selected document hint: ${line(input.selectedDocumentPath) || 'none'}

Repository access:
- Use commands such as \`git ls-tree -r ${argument} -- ${wikiTreeRoot}\`, \`git show ${argument}:path/to/file\`, and \`git grep pattern ${argument}\`.
- Prefer evidence from the selected branch and cite relevant repository paths in the answer.

User question:
${input.question.trim()}`
}
