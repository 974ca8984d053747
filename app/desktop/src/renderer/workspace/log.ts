import { type LogDetails, type LogLevel, logRendererEvent } from '../lib/log.ts'

export const logWorkspaceEvent = (level: LogLevel, event: string, details: LogDetails): void =>
  logRendererEvent(level, 'workspace.renderer', event, details)
