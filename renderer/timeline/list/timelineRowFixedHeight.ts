/*
 * Predicts a row's height from its images and the width of the list, and returns undefined for a
 * row that doesn't qualify. It first collects the images of the row's items, and asks for the
 * width only if each item has some.
 */
import type { AppState } from '../../state/app/types.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { completedTurnOfEntry } from '../../state/conversation/projection/finalAnswers.ts'
import { rowRoleOf } from '../../state/conversation/projection/groupableItems.ts'
import { entryItemIds, type TimelineEntry } from '../../state/conversation/projection/timelineEntries.ts'
import { selectUserAttachmentImagePaths } from '../../state/conversation/projection/userAttachmentPaths.ts'
import type { ItemImageContext } from '../ItemMarkdownContext.ts'
import { itemImages } from '../rows/tools/itemImages.ts'
import { imageMosaicHeight } from '../visuals/imageMosaicHeight.ts'
import { CONVERSATION_WIDTH, ROW_GAP, ROW_INSET } from './limits.ts'
import type { RowPlace } from './rowKeys.ts'

/**
 * Returns the height of a row that contains only finished images, before any of them has loaded. All other
 * rows are measured.
 */
export function timelineRowFixedHeight(
  state: AppState,
  entry: TimelineEntry,
  place: RowPlace,
  listWidth: () => number | undefined,
  context: ItemImageContext = {},
): number | undefined {
  if (entry.kind === 'tool_call_group' || place.isLive) return undefined
  const { threadId } = place
  const attached = selectUserAttachmentImagePaths(state, threadId)
  const boundaryId = threadsById(state.threads).get(threadId)?.forkedFrom?.throughItemId
  // An item that is missing, unfinished, not an image or the one that the thread was forked
  // through gives an empty list. One such item is enough for the check below to reject the whole
  // row.
  const images = entryItemIds(entry).map((id) => {
    const item = state.runtimeItemsByIdByThread[threadId]?.[id]
    const showsOnlyImages =
      item?.state === 'completed' && id !== boundaryId && rowRoleOf(item, attached) === 'image'
    return showsOnlyImages ? itemImages(item, context, attached) : []
  })
  if (images.some(({ length }) => length === 0) || completedTurnOfEntry(state, threadId, entry))
    return undefined
  // For example, a list width of 1000 leaves 920 - 32 = 888 pixels for the images, and a mosaic
  // height of 300.4 then gives 308. An unknown or zero width gives undefined.
  const width = listWidth()
  const height =
    width && imageMosaicHeight(images.flat(), Math.min(width, CONVERSATION_WIDTH) - 2 * ROW_INSET)
  return height ? Math.round(height + ROW_GAP) : undefined
}
