/** Languages of a project: its members write in it, and so is everything that is written into its repository. */
export const preferredLanguages = ['en-US', 'zh-CN'] as const
export type PreferredLanguage = (typeof preferredLanguages)[number]

export const isChinese = (language: string | undefined): boolean => language === 'zh-CN'
