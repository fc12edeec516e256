import { useEffect, useRef, useState } from 'react'
import { loadRuntimeItemThroughHistory } from '../../../threads/history/reachItem.ts'
import type { TimelineEntry } from '../../../state/conversation/projection/timelineEntries.ts'
import type { ScrollToIndex } from '../../../timeline/list/ConversationTimelineList.tsx'
import { useStableCallback } from '../../../timeline/list/useStableCallback.ts'
import { nextFrame } from '../../../timeline/scroll/FrameChain.ts'

type Inputs = {
  threadId: string
  entries: readonly TimelineEntry[]
  scrollToIndex: ScrollToIndex
  onUnavailable: () => void
}

/**
 * A jump to a prompt. While older pages of the history are loading, the list keeps showing `frozenEntries`,
 * the entries from before the jump. The list is `hidden` while it scrolls to the prompt.
 */
type Jump = { pendingId?: string; frozenEntries?: readonly TimelineEntry[]; hidden?: boolean }

/** Scrolls to a prompt. Loads older pages of the history first if needed. */
export function useJumpToPrompt({ threadId, entries, scrollToIndex, onUnavailable }: Inputs) {
  const [jump, setJump] = useState<Jump>({})
  const generation = useRef(0)
  useEffect(() => () => void (generation.current += 1), [threadId])

  const scrollTo = useStableCallback((promptId: string, animated: boolean) => {
    const index = entries.findIndex(({ id }) => id === promptId)
    void scrollToIndex(index, { align: 'start', animated })
    return index >= 0
  })

  async function jumpToPrompt(pendingId: string): Promise<void> {
    const own = ++generation.current
    const isCurrent = () => generation.current === own
    const afterFrames = async (count: number) => {
      for (let frame = 0; frame < count; frame++) await nextFrame()
      return isCurrent()
    }
    if (entries.some(({ id }) => id === pendingId)) {
      setJump({})
      if (!jump.frozenEntries || (await afterFrames(2))) scrollTo(pendingId, true)
      return
    }

    setJump({ pendingId, frozenEntries: jump.frozenEntries ?? entries })
    let isThere = await loadRuntimeItemThroughHistory(threadId, pendingId, isCurrent).catch(() => false)
    if (isThere && isCurrent()) {
      setJump({ pendingId, hidden: true })
      // Scroll twice: after the first time, the rows around the prompt are measured, which may move it.
      isThere =
        (await afterFrames(2)) &&
        scrollTo(pendingId, false) &&
        (await afterFrames(2)) &&
        scrollTo(pendingId, false)
    }
    if (!(await afterFrames(1))) return
    setJump({})
    if (!isThere) onUnavailable()
  }

  return { ...jump, jumpToPrompt: (promptId: string) => void jumpToPrompt(promptId) }
}
