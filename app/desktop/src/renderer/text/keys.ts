import type { enUS } from './en-US.ts'

export type TextKey = keyof typeof enUS
