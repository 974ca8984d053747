/** Languages of a project. Its members write in the project's language, and Quillmere and the agents use it for
 * everything that they write into the repository. */
export const preferredLanguages = ['en-US', 'zh-CN'] as const
export type PreferredLanguage = (typeof preferredLanguages)[number]

export const isChinese = (language: string | undefined): boolean => language === 'zh-CN'
