/*
 * Merges the prompts among the loaded entries with the host's index into one list, then gives that
 * list and the range of visible entries to the sticky bar and the rail. Both report a press
 * through `onJumpToPrompt`. The bar can appear while the index is still loading, but the rail
 * waits until it has arrived or failed (`null`).
 */
import { useMemo } from 'react'
import { FallbackBoundary } from '../../../frame/controls/FallbackBoundary.tsx'
import { useChatFindStore } from '../../../shell/find/useChatFindStore.ts'
import type { TimelineEntry } from '../../../state/conversation/projection/timelineEntries.ts'
import { readRuntimeItem } from '../../../timeline/useRuntimeItem.ts'
import { PromptRail } from './PromptRail.tsx'
import { buildRailPrompts, promptPositionAt } from './railPrompts.ts'
import { StickyCurrentPrompt } from './StickyCurrentPrompt.tsx'
import { useThreadPromptIndex } from './useThreadPromptIndex.ts'
import { useVisibleEntryRange } from './useVisibleEntryRange.ts'

type Props = {
  threadId: string
  entries: readonly TimelineEntry[]
  scroller: HTMLElement | null
  isEnabled: boolean
  pendingPromptId: string | undefined
  onJumpToPrompt: (promptId: string) => void
}

/**
 * Two ways to navigate a long conversation by its prompts: a bar above it with the current prompt, and a
 * column of marks beside it, one for each prompt.
 */
export function PromptNavigation(props: Props) {
  const { threadId, entries, scroller, isEnabled, onJumpToPrompt } = props
  const isFinding = useChatFindStore((state) => state.activeThreadId === threadId)
  const range = useVisibleEntryRange(scroller, entries)
  const index = useThreadPromptIndex(threadId, isEnabled && entries.length > 0)
  const prompts = useMemo(() => {
    // `loadedIndex` counts all entries, not only prompts, so that it can be compared with
    // `range.first`.
    const loaded = entries.flatMap(({ id }, loadedIndex) =>
      readRuntimeItem(threadId, id)?.type === 'user_message' ? [{ id, loadedIndex }] : [],
    )
    return buildRailPrompts(index, loaded)
  }, [threadId, entries, index])
  // Must stay below the hooks, because React needs the same hooks in every render.
  if (!isEnabled || isFinding || !range || !scroller) return null

  // Before the first prompt the position is -1, which gives undefined here and so no bar.
  const current = prompts[promptPositionAt(prompts, range.first)]
  return (
    <>
      {current && current.loadedIndex !== range.first && (
        <FallbackBoundary key={current.id} fallback={null}>
          <StickyCurrentPrompt
            threadId={threadId}
            prompt={current}
            scroller={scroller}
            onPress={onJumpToPrompt}
          />
        </FallbackBoundary>
      )}
      {index !== undefined && prompts.length > 1 && (
        <PromptRail {...props} scroller={scroller} prompts={prompts} range={range} />
      )}
    </>
  )
}
