/** Defines the requests and results for listing and reading a project's wiki documents. */

export interface WikiEntry {
  name: string
  /** Path relative to the wiki's root, with "/" as the separator. */
  path: string
  absolutePath: string
  type: 'directory' | 'file'
  /** Number of folders between the wiki's root and the entry: 0 for entries directly in the root. */
  depth: number
  readonly?: boolean
  virtual?: boolean
  /** Version of a file on a remote branch. A new version means that the file's content has changed. */
  version?: string
}

export interface TaskWikiListing {
  ok: boolean
  rootPath: string
  entries: WikiEntry[]
  error?: string
}

export interface WikiFileResult {
  ok: boolean
  branch?: string
  revision?: string
  filePath: string
  absolutePath: string
  content: string
  sizeBytes: number
  encoding: 'utf8'
  binary?: boolean
  error?: string
}

/** The error if the branch has changed since the document was listed. */
export const wikiRevisionChanged = 'The WIKI revision changed. Refresh the document and try again.'

/** Identifies the documents on one branch of a project's repository. They are read without a task's worktree. */
export interface ProjectWikiRequest {
  projectId: string
  projectName: string
  repositoryUrl: string
  /** "origin/main" or "main". */
  branch?: string
  /** True to fetch from the remote before the documents are listed. */
  refresh?: boolean
}

export interface ProjectWikiFileRequest extends Omit<ProjectWikiRequest, 'refresh'> {
  filePath: string
  /** The commit that was listed. Reading fails if the branch has changed since then. */
  revision?: string
  maxBytes?: number
}

export interface ProjectWikiListing {
  ok: boolean
  rootPath: string
  /** The bare repository that the documents were read from. */
  repositoryPath?: string
  revision?: string
  branches: string[]
  selectedBranch?: string
  needsBranchSelection?: boolean
  entries: WikiEntry[]
  /** Versions of the resources, such as images, that documents use. The keys are their paths. */
  assets?: Record<string, string>
  error?: string
}

export interface WikiAssetResult {
  ok: boolean
  filePath: string
  absolutePath: string
  branch: string
  revision?: string
  contentBase64: string
  mimeType: string
  sizeBytes: number
  error?: string
}
