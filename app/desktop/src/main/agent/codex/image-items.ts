import { asArray, asRecord, asString, firstString } from '../turn/fields.ts'

/** A generated image, as Codex reports it in a notification or records it in its session file (the saved
 * conversation). */
export interface CodexImageGenerationItem {
  /** The tool that has generated the image: Codex's own, or Quillmere's tool server. */
  source: 'codex' | 'quillmere-image'
  callId?: string
  savedPath?: string
  /** The image itself, as Base64 or a data URL. */
  result?: string
  threadId?: string
  turnId?: string
}

/** Returns the images in an "item/completed" notification. */
export function readCompletedCodexImageGenerationItems(params: unknown): CodexImageGenerationItem[] {
  const message = asRecord(params)
  const item = asRecord(message.item)
  if (item.status !== 'completed') return []
  const found = {
    callId: asString(item.id),
    threadId: firstString(message.threadId, message.thread_id),
    turnId: firstString(message.turnId, message.turn_id, asRecord(message.turn).id),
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

/** Returns the images of one turn from the records of a Codex session file. Only some records contain a turn ID. The
 * others belong to the same turn as the record before them. */
export function extractCodexSessionImageGenerationItems(
  records: readonly unknown[],
  turnId: string,
): CodexImageGenerationItem[] {
  let activeTurnId: string | undefined
  return records.flatMap((record): CodexImageGenerationItem[] => {
    const payload = asRecord(asRecord(record).payload)
    activeTurnId = readSessionRecordTurnId(payload) ?? activeTurnId
    if (activeTurnId !== turnId) return []
    if (payload.type === 'image_generation_call')
      return ownImage(payload, { callId: firstString(payload.id, payload.call_id), turnId })
    if (
      asRecord(record).type === 'event_msg' &&
      payload.type === 'mcp_tool_call_end' &&
      isQuillmereImageToolCall(payload.invocation)
    )
      return collectQuillmereImageSavedPaths(payload).map((savedPath) => ({
        source: 'quillmere-image',
        callId: asString(payload.call_id),
        savedPath,
        turnId,
      }))
    return []
  })
}

const readSessionRecordTurnId = (payload: Record<string, unknown>): string | undefined =>
  firstString(
    asRecord(payload.internal_chat_message_metadata_passthrough).turn_id,
    asRecord(payload.metadata).turn_id,
    payload.turn_id,
  )

function ownImage(
  item: Record<string, unknown>,
  found: Omit<CodexImageGenerationItem, 'source'>,
): CodexImageGenerationItem[] {
  const savedPath = firstString(item.savedPath, item.saved_path)
  const result = firstString(item.result)
  return savedPath || result ? [{ source: 'codex', savedPath, result, ...found }] : []
}

function isQuillmereImageToolCall(call: unknown): boolean {
  const { server, tool } = asRecord(call)
  return (server === 'quillmere-image' || server === 'quillmere_image') && tool === 'image_generate'
}

/** Returns the paths where Quillmere's image tool server has saved images. Searches several objects, because Codex
 * versions nest the tool's result differently. */
function collectQuillmereImageSavedPaths(source: unknown): string[] {
  const outer = asRecord(source)
  const item = asRecord(outer.item)
  const objects = [
    outer,
    item,
    asRecord(item.result),
    asRecord(asRecord(item.result).Ok),
    asRecord(outer.result),
    asRecord(asRecord(outer.result).Ok),
  ]
  const paths = objects.flatMap((object) =>
    asArray(asRecord(object.structuredContent).images).map((image) =>
      firstString(asRecord(image).localPath, asRecord(image).local_path),
    ),
  )
  return [...new Set(paths.filter((path) => path !== undefined))]
}
