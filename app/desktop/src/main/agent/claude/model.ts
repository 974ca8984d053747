import { AGENT_MODEL_OPTIONS } from '@quillmere/domain/catalog'

/** The CLI is asked for a family of models: the user's settings, and those of a company or a cloud, may name another
 * model for it, which a full name would go past. */
export const modelFamily = (model: string): string => /^claude-([a-z]+)-/.exec(model)?.[1] ?? model

const clouds = ['CLAUDE_CODE_USE_BEDROCK', 'CLAUDE_CODE_USE_VERTEX', 'CLAUDE_CODE_USE_FOUNDRY']

/** Of each family one is on offer. */
export const offeredModels = AGENT_MODEL_OPTIONS.filter(
  ({ provider }) => provider === 'local-claude-code',
).map(({ upstreamModel }) => upstreamModel)

/** Without such settings a family means the model that is on offer. Clouds have names of their own for it. */
export function withOfferedModels(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const result = { ...env }
  if (clouds.some((cloud) => env[cloud])) return result
  for (const model of offeredModels)
    result[`ANTHROPIC_DEFAULT_${modelFamily(model).toUpperCase()}_MODEL`] ||= model
  return result
}
