/** The CLI is asked for a family of models: the user's settings, and those of a company or a cloud, may name another
 * model for it, which a full name would go past. */
export const modelFamily = (model: string): string => /^claude-([a-z]+)-/.exec(model)?.[1] ?? model

const clouds = ['CLAUDE_CODE_USE_BEDROCK', 'CLAUDE_CODE_USE_VERTEX', 'CLAUDE_CODE_USE_FOUNDRY']

/** Without such settings the family means the model that was chosen. Clouds have names of their own for it. */
export function withChosenModel(env: NodeJS.ProcessEnv, model: string): NodeJS.ProcessEnv {
  const family = modelFamily(model)
  const name = `ANTHROPIC_DEFAULT_${family.toUpperCase()}_MODEL`
  return family === model || env[name] || clouds.some((cloud) => env[cloud]) ? env : { ...env, [name]: model }
}
