import { useMemo } from 'react'
import { useAppStore } from '../../../state/app/store.ts'
import { mayYieldImages } from '../../../threads/projection/groupableItems.ts'
import { selectChildItemIds } from '../../../threads/projection/childItems.ts'
import { selectUserAttachmentImagePaths } from '../../../threads/projection/userAttachmentPaths.ts'
import {
  isCompactionCall,
  isPlanProposalCall,
  isSubAgentToolCall,
  isWorkflowToolCall,
} from '../../../threads/runtime/toolCalls.ts'
import type { RuntimeItem } from '../../../threads/runtime/types.ts'
import { useItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { useRuntimeItems } from '../../useRuntimeItem.ts'
import { ImageMosaic } from '../../visuals/ImageMosaic.tsx'
import { useMarkItemsSeen } from '../seenItems.tsx'
import { CompactionRow, PlanProposalRow } from '../statementRows.tsx'
import { SubAgentToolCallRow } from '../subAgentRun/SubAgentToolCallRow.tsx'
import { ActivityRow } from './ActivityRow.tsx'
import { itemImages } from './itemImages.ts'

type Props = { threadId: string; item: RuntimeItem }

/** A tool call that stands alone: what it brought back where that can be looked at, else its line. */
export function ToolResultRow({ threadId, item }: Props) {
  const items = useMemo(() => [item], [item])
  const [images = []] = useItemImages(threadId, items)
  // notBuilt: a result with an app of its server shows as a line.
  return images.length > 0 ? (
    <ImageMosaic sources={images} />
  ) : (
    <ToolCallRow threadId={threadId} item={item} />
  )
}

function ToolCallRow({ threadId, item }: Props) {
  const { payload } = item
  const hasChildren = useAppStore((state) => selectChildItemIds(state, threadId, item.id).length > 0)
  if (isCompactionCall(payload)) return <CompactionRow item={item} />
  if (isPlanProposalCall(payload)) return <PlanProposalRow item={item} />
  const runsAnAgent = hasChildren || isSubAgentToolCall(payload) || isWorkflowToolCall(payload)
  return runsAnAgent ? <SubAgentToolCallRow threadId={threadId} item={item} /> : <ActivityRow item={item} />
}

/** The images of several calls as one mosaic. Calls that brought none follow as lines. */
export function ImageGroupRow({ threadId, itemIds }: { threadId: string; itemIds: readonly string[] }) {
  useMarkItemsSeen(itemIds)
  const items = useRuntimeItems(threadId, itemIds)
  const images = useItemImages(threadId, items)
  const sources = useMemo(() => images.flat(), [images])
  const without = items.filter((_, index) => images[index]!.length === 0)
  const pending =
    sources.length > 0
      ? without.filter((item) => item.payload.status !== 'error' && mayYieldImages(item))
      : []
  return (
    <>
      <ImageMosaic sources={sources} pendingTileCount={pending.length} />
      {without.map(
        (item) => !pending.includes(item) && <ToolResultRow key={item.id} threadId={threadId} item={item} />,
      )}
    </>
  )
}

function useItemImages(threadId: string, items: readonly RuntimeItem[]) {
  const context = useItemMarkdownContext()
  const attached = useAppStore((state) => selectUserAttachmentImagePaths(state, threadId))
  return useMemo(
    () => items.map((item) => itemImages(item, context ?? {}, attached)),
    [items, context, attached],
  )
}
