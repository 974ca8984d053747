import { isChinese } from '@quillmere/domain/preferred-language'
import { enRules } from './en-us.ts'
import { zhRules } from './zh-cn.ts'

/** The first page of every project's wiki. It comes with the application and never from a repository. */
export const wikiRulesMarkdown = (language: string | undefined): string =>
  isChinese(language) ? zhRules : enRules
