import { isChinese } from '@quillmere/domain/preferred-language'
import { enRules } from './en-us.ts'
import { zhRules } from './zh-cn.ts'

/** Returns the wiki's first page, which explains the rules for writing documents. It is a part of the application and
 * the same for all projects. */
export const wikiRulesMarkdown = (language: string | undefined): string =>
  isChinese(language) ? zhRules : enRules
