import { fields, firstText, list, text } from '../turn/fields.ts'

/** One generated image that a message or the agent's session file tells of. */
export interface CodexImageGenerationItem {
  /** The agent's own tool, or the tool server that comes with the application. */
  source: 'codex' | 'quillmere-image'
  callId?: string
  savedPath?: string
  /** Base64 or a data URL. */
  result?: string
  threadId?: string
  turnId?: string
}

/** The images of one "item/completed" notification. */
export function readCompletedCodexImageGenerationItems(params: unknown): CodexImageGenerationItem[] {
  const message = fields(params)
  const item = fields(message.item)
  if (item.status !== 'completed') return []
  const found = {
    callId: text(item.id),
    threadId: firstText(message.threadId, message.thread_id),
    turnId: firstText(message.turnId, message.turn_id, fields(message.turn).id),
  }
  if (item.type === 'imageGeneration') return ownImage(item, found)
  if (item.type === 'mcpToolCall' && isQuillmereImageToolCall(item))
    return collectQuillmereImageSavedPaths(params).map((savedPath) => ({
      source: 'quillmere-image',
      savedPath,
      ...found,
    }))
  return []
}

/** The images of one turn among the records of a session file. Records name their turn now and then; those that
 * do not belong to the last one named. */
export function extractCodexSessionImageGenerationItems(
  records: readonly unknown[],
  turnId: string,
): CodexImageGenerationItem[] {
  let activeTurnId: string | undefined
  return records.flatMap((record): CodexImageGenerationItem[] => {
    const payload = fields(fields(record).payload)
    activeTurnId = readSessionRecordTurnId(payload) ?? activeTurnId
    if (activeTurnId !== turnId) return []
    if (payload.type === 'image_generation_call')
      return ownImage(payload, { callId: firstText(payload.id, payload.call_id), turnId })
    if (
      fields(record).type === 'event_msg' &&
      payload.type === 'mcp_tool_call_end' &&
      isQuillmereImageToolCall(payload.invocation)
    )
      return collectQuillmereImageSavedPaths(payload).map((savedPath) => ({
        source: 'quillmere-image',
        callId: text(payload.call_id),
        savedPath,
        turnId,
      }))
    return []
  })
}

const readSessionRecordTurnId = (payload: Record<string, unknown>): string | undefined =>
  firstText(
    fields(payload.internal_chat_message_metadata_passthrough).turn_id,
    fields(payload.metadata).turn_id,
    payload.turn_id,
  )

function ownImage(
  item: Record<string, unknown>,
  found: Omit<CodexImageGenerationItem, 'source'>,
): CodexImageGenerationItem[] {
  const savedPath = firstText(item.savedPath, item.saved_path)
  const result = firstText(item.result)
  return savedPath || result ? [{ source: 'codex', savedPath, result, ...found }] : []
}

function isQuillmereImageToolCall(call: unknown): boolean {
  const { server, tool } = fields(call)
  return (server === 'quillmere-image' || server === 'quillmere_image') && tool === 'image_generate'
}

/** Where the image tool server put its images. Versions differ in how deep they wrap its answer. */
function collectQuillmereImageSavedPaths(source: unknown): string[] {
  const outer = fields(source)
  const item = fields(outer.item)
  const places = [
    outer,
    item,
    fields(item.result),
    fields(fields(item.result).Ok),
    fields(outer.result),
    fields(fields(outer.result).Ok),
  ]
  const paths = places.flatMap((place) =>
    list(fields(place.structuredContent).images).map((image) =>
      firstText(fields(image).localPath, fields(image).local_path),
    ),
  )
  return [...new Set(paths.filter((path) => path !== undefined))]
}
