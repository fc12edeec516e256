import type { AnchoredEndSpaceConfig, LegendListRef } from '@legendapp/list/react'
import { useLayoutEffect, useMemo, useRef, useState } from 'react'
import { dropKey } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { AppState } from '../../state/app/types.ts'
import type { TimelineEntry } from '../../state/conversation/projection/timelineEntries.ts'
import { FrameChain } from '../scroll/FrameChain.ts'
import { prefersReducedMotion } from '../scroll/scrollGeometry.ts'
import { readRuntimeItem } from '../useRuntimeItem.ts'
import { PROMPT_ANCHOR_OFFSET, PROMPT_SCROLL_MS } from './limits.ts'
import { useStableCallback } from './useStableCallback.ts'

export const ANCHOR_POSITION_PROPERTY = '--xv-chat-anchor-position'

type Inputs = {
  threadId: string
  entries: readonly TimelineEntry[]
  list: LegendListRef | null
  scroller: HTMLElement | null
  /**
   * False for a list that shows only a part of a thread, because it may not contain the thread's new prompts.
   */
  isEnabled: boolean
  /** Returns the scroll position that puts the row at the top, or undefined if its position isn't known. */
  anchoredScrollTop: (key: string) => number | undefined
  onNewPrompt: (() => void) | undefined
  onPromptScrollWrite: ((scrollTop: number) => void) | undefined
}

/** Scrolls a prompt that was just sent to the top of the view, with space below it for the answer. */
export function usePromptScrollAnchor(inputs: Inputs) {
  const { threadId, entries, list, scroller, isEnabled } = inputs
  const { anchoredScrollTop, onNewPrompt, onPromptScrollWrite } = inputs
  const request = useAppStore((state) => (isEnabled ? state.chatScrollToPromptRequests[threadId] : undefined))
  const storedId = useAppStore((state) => (isEnabled ? state.chatPromptAnchorIds[threadId] : undefined))
  const bottomToken = useAppStore((state) => state.chatScrollToBottomTokens[threadId])
  const [animation] = useState(() => new FrameChain())
  /**
   * The prompt to scroll to, once the list has enough space below it. `isRestored` means that the prompt was
   * already stored when the list opened. The list then starts there, without an animation.
   */
  const pending = useRef(storedId ? { id: storedId, isRestored: true } : undefined)

  const newestPromptId = request && entries.findLast(({ id }) => isPrompt(threadId, id))?.id
  const newPromptId = newestPromptId === request?.afterItemId ? undefined : newestPromptId
  const anchorId = newPromptId ?? storedId
  const anchorIndex = useMemo(
    () => (anchorId ? entries.findLastIndex(({ id }) => id === anchorId) : -1),
    [entries, anchorId],
  )

  const stop = useStableCallback(() => {
    animation.cancel()
    pending.current = undefined
  })
  const writeEndSpace = useStableCallback((size: number | undefined) => {
    if (size === undefined) scroller?.removeAttribute('data-chat-end-space-size')
    else scroller?.setAttribute('data-chat-end-space-size', String(size))
  })

  const scrollTo = useStableCallback((key: string, isInstant: boolean) => {
    if (!scroller) return
    const [from, startedAt] = [scroller.scrollTop, performance.now()]
    const step = () => {
      const progress = isInstant ? 1 : Math.min(1, (performance.now() - startedAt) / PROMPT_SCROLL_MS)
      // Calculate the scroll target for each frame, because it moves while the rows above it are being
      // measured.
      const to = anchoredScrollTop(key) ?? from
      scroller.scrollTop = from + (to - from) * (1 - (1 - progress) ** 3)
      onPromptScrollWrite?.(scroller.scrollTop)
      if (progress < 1) animation.start(step)
    }
    onNewPrompt?.()
    animation.start(() => {
      onNewPrompt?.()
      step()
    })
  })

  const ready = useRef<{ key: string | undefined; size: number }>(undefined)
  const goToPendingAnchor = useStableCallback(() => {
    const anchor = pending.current
    if (!list || !anchor || anchor.id !== ready.current?.key) return
    const { size } = ready.current
    pending.current = undefined
    writeEndSpace(size)
    if (anchor.isRestored && size <= 0) useAppStore.getState().clearChatPromptAnchor(threadId)
    else scrollTo(anchor.id, anchor.isRestored || prefersReducedMotion())
  })

  const seenToken = useRef(bottomToken)
  useLayoutEffect(() => {
    if (seenToken.current !== bottomToken) stop()
    seenToken.current = bottomToken
  }, [bottomToken, stop])

  const takePrompt = useStableCallback((id: string) => {
    useAppStore.setState((state) => anchorPrompt(state, threadId, id))
    animation.cancel()
    pending.current = { id, isRestored: false }
    writeEndSpace(undefined)
    onNewPrompt?.()
  })
  useLayoutEffect(() => {
    if (newPromptId) takePrompt(newPromptId)
    // Scroll to the prompt now if there is already space below it. The list's effects run before this one,
    // and may have made that space.
    goToPendingAnchor()
  }, [newPromptId, list, takePrompt, goToPendingAnchor])

  const hasAnchor = anchorIndex >= 0
  useLayoutEffect(() => {
    if (hasAnchor) return
    animation.cancel()
    writeEndSpace(undefined)
    ready.current = undefined
    // Keep waiting for the prompt, because it may still be loaded with older history.
    pending.current = anchorId ? { id: anchorId, isRestored: true } : undefined
  }, [hasAnchor, anchorId, animation, writeEndSpace])
  useLayoutEffect(() => () => animation.cancel(), [animation])

  const anchoredEndSpace = useMemo((): AnchoredEndSpaceConfig | undefined => {
    if (anchorIndex < 0) return undefined
    return {
      anchorIndex,
      anchorOffset: PROMPT_ANCHOR_OFFSET,
      onSizeChanged: writeEndSpace,
      onReady({ anchorKey, size }) {
        ready.current = { key: anchorKey, size }
        writeEndSpace(size)
        goToPendingAnchor()
      },
    }
  }, [anchorIndex, writeEndSpace, goToPendingAnchor])

  function cancelAnimation(): void {
    stop()
    if (!request) return
    useAppStore.setState(({ chatScrollToPromptRequests: requests }) => ({
      chatScrollToPromptRequests: dropKey(requests, threadId),
    }))
  }

  const anchorKey = hasAnchor ? anchorId : undefined
  return { anchoredEndSpace, anchorKey, newPromptReady: newPromptId !== undefined, cancelAnimation }
}

/**
 * Keeps the content high enough for the prompt to be at the top of the view, even while the list changes its
 * size.
 */
export function useAnchorPositionVariable(
  anchorKey: string | undefined,
  list: LegendListRef | null,
  content: HTMLElement | null,
  anchoredScrollTop: Inputs['anchoredScrollTop'],
): void {
  useLayoutEffect(() => {
    if (!anchorKey || !list || !content) return undefined
    const write = () => {
      const top = anchoredScrollTop(anchorKey)
      if (top !== undefined) content.style.setProperty(ANCHOR_POSITION_PROPERTY, `${Math.floor(top)}px`)
    }
    write()
    const stopListening = list.getState().listenToPosition(anchorKey, write)
    return () => {
      stopListening()
      content.style.removeProperty(ANCHOR_POSITION_PROPERTY)
    }
  }, [anchorKey, list, content, anchoredScrollTop])
}

function isPrompt(threadId: string, itemId: string): boolean {
  const item = readRuntimeItem(threadId, itemId)
  return item?.type === 'user_message' && !item.parentItemId
}

function anchorPrompt(state: AppState, threadId: string, promptId: string): Partial<AppState> {
  const requests = state.chatScrollToPromptRequests
  const remaining = (requests[threadId]?.remaining ?? 1) - 1
  return {
    chatPromptAnchorIds: { ...state.chatPromptAnchorIds, [threadId]: promptId },
    chatScrollToPromptRequests:
      remaining > 0
        ? { ...requests, [threadId]: { afterItemId: promptId, remaining } }
        : dropKey(requests, threadId),
  }
}
