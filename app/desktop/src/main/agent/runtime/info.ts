import type { CodexRuntimeInfo } from '@quillmere/domain/agent-turn'
import { redactedMessage } from '../../shell/redaction.ts'
import { resolveQuillmereCodexBinary } from './binaries.ts'
import { buildCodexEnvForRuntime } from './environment.ts'
import { runVersionProbe } from './launch.ts'

/** Returns the version of the bundled Codex, or the reason why its version can't be read. Never rejects. */
export async function getCodexRuntimeInfo(): Promise<CodexRuntimeInfo> {
  try {
    const binary = resolveQuillmereCodexBinary()
    const version = await runVersionProbe(
      binary,
      buildCodexEnvForRuntime({ provider: 'quillmere' }, binary, 'runtime-info'),
    )
    return { ok: true, version: version || 'Unknown', binary }
  } catch (error) {
    return {
      ok: false,
      version: 'Unavailable',
      error: redactedMessage(error, 'Failed to read Codex runtime version.'),
    }
  }
}
