import type { ImageGenerationRoute } from '@quillmere/domain/selection'

const noSubstitutes =
  'Do not substitute SVG, HTML, canvas, or locally scripted placeholder images unless the user explicitly asks for vector output or deterministic code-native graphics.'

/** Returns the instruction that tells the agent how to generate images with the chosen model, or why that isn't
 * possible. */
export function buildAgentImageGenerationPrompt(route: ImageGenerationRoute): string {
  if (route.status === 'unavailable')
    return `Raster image generation is unavailable for this ProviderModel. If the user asks for it, explain: ${route.reason}`
  if (route.execution === 'runtime-builtin')
    return [
      `For raster image generation requests, use the Agent Client's built-in ${route.model.label} capability (\`image_gen\` / image2) when available.`,
      'Do not require or search for the Quillmere MCP image tool for this route.',
      'If the built-in tool is unavailable, report that the Agent Client did not expose image generation instead of falling back to placeholders.',
      noSubstitutes,
      "Generated files may remain under the user's local CODEX_HOME `generated_images` directory; report the path.",
    ].join(' ')
  return [
    `For raster image generation requests, use the configured ${route.provider.label} · ${route.model.label} route through the Quillmere MCP image tool (\`quillmere-image.image_generate\` or \`image_generate\`).`,
    'Do not stop just because the built-in `image_gen` tool is unavailable.',
    noSubstitutes,
  ].join(' ')
}
