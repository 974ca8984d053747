import { logRendererEvent } from '../../lib/log.ts'
import { recordRendererPerfCounter } from '../../lib/performance.ts'

/** Logs how long each step takes between sending a prompt and the start of the agent. The log shows why a start was
 * slow. */
export function createPromptStartTrace(taskId: string, runId: string) {
  const startedAt = performance.now()
  let previousAt = startedAt
  return {
    elapsedMs: () => Math.round(performance.now() - startedAt),
    logPromptStartStep(step: string, details: Record<string, unknown> = {}): void {
      const now = performance.now()
      const times = { elapsedMs: Math.round(now - startedAt), stepMs: Math.round(now - previousAt) }
      previousAt = now
      recordRendererPerfCounter('agent_prompt_start.step')
      recordRendererPerfCounter(`agent_prompt_start.step.${step}`)
      logRendererEvent('debug', 'agent.renderer', 'prompt_start_step', {
        taskId,
        runId,
        step,
        ...times,
        ...details,
      })
    },
  }
}
