/** In which the members of a project write, and in which everything is written that goes into its repository. */
export const preferredLanguages = ['en-US', 'zh-CN'] as const
export type PreferredLanguage = (typeof preferredLanguages)[number]

export const isChinese = (language: string | undefined): boolean => language === 'zh-CN'
