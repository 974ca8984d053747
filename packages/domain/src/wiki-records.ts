/** Records of the project's documents, as listings and reads answer them. */

export interface WikiEntry {
  name: string
  /** Below the wiki's root, with "/" between its parts. */
  path: string
  absolutePath: string
  type: 'directory' | 'file'
  /** 0 directly under the root. */
  depth: number
  readonly?: boolean
  virtual?: boolean
  /** Of a file on a remote branch: another one as soon as its content has changed. */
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

/** Why a document of a branch that has moved on cannot be read. */
export const wikiRevisionChanged = 'The WIKI revision changed. Refresh the document and try again.'

/** Asks for the documents on a branch of a project's repository, without any task worktree. */
export interface ProjectWikiRequest {
  projectId: string
  projectName: string
  repositoryUrl: string
  /** "origin/main"; a bare name means the same. */
  branch?: string
  /** Fetches before listing. */
  refresh?: boolean
}

export interface ProjectWikiFileRequest extends Omit<ProjectWikiRequest, 'refresh'> {
  filePath: string
  /** The commit that the listing named. A read fails once the branch has moved on. */
  revision?: string
  maxBytes?: number
}

export interface ProjectWikiListing {
  ok: boolean
  rootPath: string
  /** The bare repository that was read. */
  repositoryPath?: string
  revision?: string
  branches: string[]
  selectedBranch?: string
  needsBranchSelection?: boolean
  entries: WikiEntry[]
  /** The versions of the files that documents can show or share, by their paths. */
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
