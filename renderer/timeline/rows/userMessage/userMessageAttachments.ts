import type { MessageContentPart } from '../../../contracts/records/threads/promptSegment.ts'
import type { SelectorPayload } from '../../../frame/util/selectorBlocks.ts'
import { isImageFile } from '../../../runtime/values/fileTypes.ts'
import { attachmentName } from '../../../state/drafts/draftAttachments.ts'
import { isClientDraftAssetPath } from '../../../state/drafts/clientDraftDatabase.ts'
import type { DraftAttachment } from '../../../state/drafts/draftContent.ts'

export function userMessageAttachments(content: readonly MessageContentPart[]): DraftAttachment[] {
  return content.flatMap((part, index) => {
    if ((part.kind !== 'image' && part.kind !== 'file') || part.source !== 'attachment' || !part.path)
      return []
    const { path, mimeType } = part
    // While a file is being sent, its name is taken from its temporary path.
    const name = (!isClientDraftAssetPath(path) && part.name) || attachmentName(path)
    const isImage = part.kind === 'image' || isImageFile(path, mimeType)
    return [
      {
        id: `${isImage ? 'image' : 'attachment'}-${index}-${path}`,
        path,
        name,
        isImage,
        ...(mimeType && { mimeType }),
      },
    ]
  })
}

/**
 * If a picture shows an element that the user has picked in the browser, adds the element's selector to it.
 * Pictures and elements are matched by name, or else by their order.
 */
export function attachElementSelectors(
  attachments: DraftAttachment[],
  picks: readonly SelectorPayload[],
): DraftAttachment[] {
  const unnamed = picks.filter(({ name }) => !name)
  return attachments.map((attachment) => {
    if (!attachment.isImage || attachment.selector) return attachment
    const pick = picks.find(({ name }) => name === attachment.name) ?? unnamed.shift()
    return pick
      ? { ...attachment, selector: pick.selector, ...(pick.url && { sourceUrl: pick.url }) }
      : attachment
  })
}
