import { AGENT_MODEL_OPTIONS } from '@quillmere/domain/catalog'

/** Returns the family of a model, such as "opus". The CLI is started with the family, because the settings of the
 * user, a company or a cloud may assign another model to it. A full model name would bypass those settings. */
export const modelFamily = (model: string): string => /^claude-([a-z]+)-/.exec(model)?.[1] ?? model

const clouds = ['CLAUDE_CODE_USE_BEDROCK', 'CLAUDE_CODE_USE_VERTEX', 'CLAUDE_CODE_USE_FOUNDRY']

/** The models on offer, one of each family. */
export const offeredModels = AGENT_MODEL_OPTIONS.filter(
  ({ provider }) => provider === 'local-claude-code',
).map(({ upstreamModel }) => upstreamModel)

/** Assigns the model on offer to each family, unless the environment already names another one. Clouds have their own
 * names for models. */
export function withOfferedModels(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const result = { ...env }
  if (clouds.some((cloud) => env[cloud])) return result
  for (const model of offeredModels)
    result[`ANTHROPIC_DEFAULT_${modelFamily(model).toUpperCase()}_MODEL`] ||= model
  return result
}
