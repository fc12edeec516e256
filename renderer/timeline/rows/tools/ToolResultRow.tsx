/*
 * Chooses the view for a finished or running tool call. An embedded app page comes first, then
 * images, then a row for the kind of call, with ActivityRow as the fallback. ImageGroupRow
 * collects the images of several calls into one mosaic and passes the calls that have none back to
 * ToolResultRow. Both get their images from useItemImages, which returns one array per item in the
 * same order.
 */
import { useMemo } from 'react'
import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { readMcpAppDescriptor } from '../../../contracts/records/extensions/mcpApp.ts'
import {
  findMcpAppResource,
  type McpAppResource,
} from '../../../contracts/records/extensions/mcpAppResource.ts'
import { useTextMemo } from '../../../frame/text/memo.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { isPlanProposalCall } from '../../../contracts/helpers/proposedPlan.ts'
import { mayYieldImages } from '../../../state/conversation/projection/groupableItems.ts'
import { selectChildItemIds } from '../../../state/conversation/projection/childItems.ts'
import { selectUserAttachmentImagePaths } from '../../../state/conversation/projection/userAttachmentPaths.ts'
import {
  isCompactionCall,
  isSubAgentToolCall,
  isWorkflowToolCall,
} from '../../../state/conversation/items/toolCalls.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'
import { useItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { useRuntimeItems } from '../../useRuntimeItem.ts'
import { HtmlVisualSourceCard } from '../../visuals/HtmlVisualSourceCard.tsx'
import { ImageMosaic } from '../../visuals/ImageMosaic.tsx'
import { McpAppFrame } from '../../visuals/McpAppFrame.tsx'
import { useMarkItemsSeen } from '../seenItems.tsx'
import { CompactionRow, PlanProposalRow } from '../statementRows.tsx'
import { SubAgentToolCallRow } from '../subAgentRun/SubAgentToolCallRow.tsx'
import { ActivityRow } from './ActivityRow.tsx'
import { itemImages } from './itemImages.ts'
import { useDeferredItemDetails } from './useDeferredItemDetails.ts'

type Props = { threadId: string; item: RuntimeItem }

/** A single tool call. Shows its result if that is an app or an image, otherwise a one-line summary. */
export function ToolResultRow({ threadId, item: known }: Props) {
  // The history may only contain a summary of the result. Load all of it, because it may contain an app's
  // page.
  const { item } = useDeferredItemDetails(known, known.type === 'mcp_tool_call')
  // useItemImages depends on the identity of this array, so a new one on each render would defeat
  // its memo.
  const items = useMemo(() => [item], [item])
  const [images = []] = useItemImages(threadId, items)
  const { state, payload } = item
  // A result is searched only after the call has completed successfully, so a partial or failed
  // one never mounts an app.
  const resource = useMemo(
    () =>
      state === 'completed' && payload.status === 'success' ? findMcpAppResource(payload.result) : undefined,
    [state, payload],
  )
  if (resource) {
    return (
      <div className="flex flex-col gap-2">
        <ToolApp threadId={threadId} item={item} resource={resource} />
        <ImageMosaic sources={images} />
      </div>
    )
  }
  return images.length > 0 ? (
    <ImageMosaic sources={images} />
  ) : (
    <ToolCallRow threadId={threadId} item={item} />
  )
}

/** Runs an app only if the host has said that it can reach the app's server. */
function ToolApp({ threadId, item: { payload }, resource }: Props & { resource: McpAppResource }) {
  // Takes the first non-empty string, so an empty title falls through to the name.
  const title = [payload.title, payload.name].find((text) => typeof text === 'string' && text !== '') as
    | string
    | undefined
  const app = readMcpAppDescriptor(payload.result)
  // Without a descriptor, or with one for another resource, the page is shown through the source
  // card and no app frame is mounted.
  if (app?.resourceUri !== resource.uri) return <HtmlVisualSourceCard html={resource.text} title={title} />
  // The key makes React mount a new frame when the session or tool changes, instead of passing new
  // data to the old one.
  return (
    <McpAppFrame
      key={`${app.sessionId} ${app.toolName}`}
      app={app}
      threadId={threadId}
      html={resource.text}
      title={title ?? app.toolName}
      input={isRecord(payload.args) ? payload.args : {}}
      result={payload.result}
    />
  )
}

function ToolCallRow({ threadId, item }: Props) {
  const { payload } = item
  // Reducing the list to a boolean gives a value that changes only when the first child appears or
  // the last one goes.
  const hasChildren = useAppStore((state) => selectChildItemIds(state, threadId, item.id).length > 0)
  // If the agent has failed to compact the conversation, show that like any other failed step, with its
  // reason.
  if (isCompactionCall(payload) && payload.status !== 'error') return <CompactionRow item={item} />
  if (isPlanProposalCall(payload)) return <PlanProposalRow item={item} />
  // Child items are enough to treat a call as an agent's, even if its payload doesn't identify it
  // as one.
  const runsAnAgent = hasChildren || isSubAgentToolCall(payload) || isWorkflowToolCall(payload)
  return runsAnAgent ? <SubAgentToolCallRow threadId={threadId} item={item} /> : <ActivityRow item={item} />
}

/** Shows the images of several calls as one mosaic. Calls without images follow as lines. */
export function ImageGroupRow({ threadId, itemIds }: { threadId: string; itemIds: readonly string[] }) {
  useMarkItemsSeen(itemIds)
  const items = useRuntimeItems(threadId, itemIds)
  const images = useItemImages(threadId, items)
  const sources = useMemo(() => images.flat(), [images])
  // The index is valid because images has one entry for each item, even if that entry is empty.
  const without = items.filter((_, index) => images[index]!.length === 0)
  // Pending calls become placeholder tiles, but only once there is an image to place them beside.
  // Say one call has 2 images, a second may still yield some and a third has failed: the mosaic
  // gets 2 sources and 1 pending tile, and the third call becomes a line. Without those 2 images,
  // all three would be lines.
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
  // The context may be absent, in which case itemImages gets an empty one.
  return useTextMemo(
    () => items.map((item) => itemImages(item, context ?? {}, attached)),
    [items, context, attached],
  )
}
