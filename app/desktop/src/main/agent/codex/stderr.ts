/** What to do with a message in Codex's error output: hide it, show it as information because Codex repeats the
 * failed tool call, or show it as an error. */
export type CodexStderr =
  | {
      kind: 'suppress'
      reason: 'models_refresh_failure' | 'rmcp_auth_required' | 'project_settings_left_out'
    }
  | { kind: 'info'; message: string }
  | { kind: 'error'; message: string }

export function classifyCodexStderr(text: string): CodexStderr {
  const has = (...parts: string[]) => parts.every((part) => text.includes(part))
  if (has('codex_models_manager::manager', 'failed to refresh available models:'))
    return { kind: 'suppress', reason: 'models_refresh_failure' }
  if (has('codex_models_manager::manager', 'failed to renew cache TTL:'))
    return { kind: 'suppress', reason: 'models_refresh_failure' }
  if (has('rmcp::transport::worker', 'Auth(AuthorizationRequired)'))
    return { kind: 'suppress', reason: 'rmcp_auth_required' }
  if (has('Project-local config, hooks, and exec policies are disabled'))
    return { kind: 'suppress', reason: 'project_settings_left_out' }
  const [, tooShort] = text.match(/error=(timeout_ms must be at least \d+)/) ?? []
  if (tooShort && has('codex_core::tools::router'))
    return { kind: 'info', message: `Codex tool call needs retry: ${tooShort}` }
  return { kind: 'error', message: `stderr: ${text}` }
}
