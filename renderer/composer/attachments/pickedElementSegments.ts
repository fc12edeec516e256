/*
 * Turns attachments that have both a selector and a page URL into text segments for the prompt, in
 * the order of the attachments.
 */
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import type { PresentationMode } from '../../contracts/records/threads/threadConfig.ts'
import { selectedElementBlock, selectedElementCaption } from '../../frame/util/selectorBlocks.ts'
import type { DraftAttachment } from '../../state/drafts/draftContent.ts'

/** Returns text that says which element of which page a screenshot shows. */
export function pickedElementSegments(
  attachments: readonly DraftAttachment[],
  presentationMode: PresentationMode,
): PromptSegment[] {
  return attachments.flatMap(({ selector, sourceUrl, name }) => {
    // An empty array makes `flatMap` drop the attachment, so ordinary files add no segment.
    if (!selector || !sourceUrl) return []
    // A terminal gets a caption set apart by line breaks, without the attachment's name. Other
    // modes get a block that includes the name.
    const isTerminal = presentationMode === 'terminal'
    const content = isTerminal
      ? `\n\n${selectedElementCaption(selector, sourceUrl)}\n`
      : selectedElementBlock(selector, sourceUrl, name)
    return { kind: 'text', content }
  })
}
