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
