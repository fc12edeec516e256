import type { MessageContentPart, PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { extractSelectorPayloads, stripSelectorBlocks } from '../../frame/util/selectorBlocks.ts'
import { isImageFile, mimeTypeForPath, pathBaseName } from '../../runtime/values/fileTypes.ts'
import { skillSegmentFromFields } from '../../runtime/values/segments.ts'
import type { DraftAttachment } from '../../state/drafts/draftContent.ts'
import { attachElementSelectors } from '../rows/userMessage/userMessageAttachments.ts'

export type DraftRestoreContent = { segments: PromptSegment[]; attachments: DraftAttachment[] }

type OfferedCommand = Parameters<typeof skillSegmentFromFields>[0]

/** Converts a sent message back to the content of a composer. */
export function buildDraftFromUserContent(
  content: readonly MessageContentPart[],
  commands: readonly OfferedCommand[],
): DraftRestoreContent {
  const segments: PromptSegment[] = []
  const attachments: DraftAttachment[] = []
  for (const part of content) {
    if (part.kind === 'text') {
      if (part.text) segments.push({ kind: 'text', content: part.text })
    } else if (part.kind === 'thread' || part.kind === 'diff_comment') {
      segments.push(part)
    } else if (part.kind === 'mcp') {
      segments.push({ kind: 'mcp', id: part.name, name: part.name })
    } else if (part.kind === 'skill') {
      segments.push(skillSegment(part, commands))
    } else if (part.kind === 'file' && part.path && part.source !== 'attachment') {
      segments.push({ kind: 'file', path: part.path })
    } else if (part.path) {
      const { path, name = pathBaseName(path), mimeType = mimeTypeForPath(path) } = part
      const isImage = isImageFile(path, mimeType)
      attachments.push({ id: crypto.randomUUID(), path, name, isImage, ...(mimeType && { mimeType }) })
    }
  }
  return withPickedElements({ segments, attachments })
}

/**
 * Takes the descriptions of elements that were picked in the browser out of the text, and attaches them to
 * the elements' pictures. Sending adds them to the text again.
 */
function withPickedElements(draft: DraftRestoreContent): DraftRestoreContent {
  const picks = draft.segments.flatMap((segment) =>
    segment.kind === 'text' ? extractSelectorPayloads(segment.content) : [],
  )
  const attachments = attachElementSelectors(draft.attachments, picks)
  const found = attachments.filter(({ selector, sourceUrl }) => selector && sourceUrl)
  if (picks.length === 0 || found.length !== picks.length) return draft
  const segments = draft.segments.flatMap((segment) => {
    if (segment.kind !== 'text') return segment
    const content = stripSelectorBlocks(segment.content)
    if (content === segment.content) return segment
    return content.trim() ? { ...segment, content: content.trimStart() } : []
  })
  return { segments, attachments }
}

function skillSegment(
  { name, pluginId, pluginName, invocation }: Extract<MessageContentPart, { kind: 'skill' }>,
  commands: readonly OfferedCommand[],
): PromptSegment {
  const command = commands.find((offered) => offered.skillName === name && offered.pluginId === pluginId)
  const segment = command && skillSegmentFromFields(command)
  // If the skill no longer exists, put its name in backticks, so that it isn't sent as a command.
  return segment
    ? { ...segment, ...(pluginName && { pluginName }) }
    : { kind: 'text', content: `\`${invocation}\`` }
}
