import { isChinese } from '@quillmere/domain/preferred-language'
import { enRules } from './en-us.ts'
import { zhRules } from './zh-cn.ts'

/** First page of every project's wiki. It is part of the application, not of a repository. */
export const wikiRulesMarkdown = (language: string | undefined): string =>
  isChinese(language) ? zhRules : enRules
