import { useLayoutEffect, useRef } from 'react'
import { t } from '../../../frame/text/t.ts'
import { itemPayloadOfType } from '../../../state/conversation/projection/itemPayload.ts'
import { InlineUserContent } from '../../../timeline/rows/userMessage/InlineUserContent.tsx'
import { ownParts } from '../../../timeline/rows/userMessage/ownWords.ts'
import {
  buildPlainPromptSegments,
  buildUserMessageSegments,
  hasPromptChips,
  userMessagePlainText,
} from '../../../timeline/rows/userMessage/promptChips.ts'
import { useRuntimeItem } from '../../../timeline/useRuntimeItem.ts'
import { forwardWheelToScroller } from './forwardWheelToScroller.ts'
import { previewOf, type RailPrompt } from './railPrompts.ts'
import { drawnRows, watchRows } from './useVisibleEntryRange.ts'

/**
 * Keep this many pixels free between the bar with the current prompt and the next prompt. The bar moves out
 * of view early enough that it never covers a prompt that was just sent and scrolled to the top.
 */
const HAND_OVER_SPACING = 36

type Props = {
  threadId: string
  prompt: RailPrompt
  scroller: HTMLElement
  onPress: (promptId: string) => void
}

/**
 * Shows the prompt of the turn at the top of the view, in one line. The next prompt pushes it out. Hidden in a
 * low view, where it would cover most of the conversation.
 */
export function StickyCurrentPrompt({ threadId, prompt, scroller, onPress }: Props) {
  const content = itemPayloadOfType(useRuntimeItem(threadId, prompt.id), 'user_message')?.content
  const layer = useRef<HTMLDivElement>(null)
  const after = prompt.loadedIndex ?? -1
  useLayoutEffect(() => {
    function fit(): void {
      if (!layer.current) return
      // Read all measurements before writing any style, because each switch between the two
      // forces a new layout.
      const width = scroller.clientWidth
      const rows = drawnRows(scroller).filter((row) => Number(row.dataset.index) > after)
      const next = rows.map((row) => row.querySelector('[data-user-message]')).find(Boolean)
      const room = (next?.getBoundingClientRect().top ?? Infinity) - scroller.getBoundingClientRect().top
      const height = layer.current.offsetHeight
      const offset = Math.min(0, room - height - HAND_OVER_SPACING)
      // Use the width of the rows, which a scroll bar makes narrower.
      layer.current.style.width = `${width}px`
      layer.current.style.translate = `0 ${offset}px`
      // Once the edge of the view cuts off the button, hide it and keep the focus off it.
      layer.current.inert = -offset > height / 4
    }
    fit()
    return watchRows(scroller, fit)
  }, [scroller, after])

  const preview = previewOf(content ? userMessagePlainText(content) : prompt.text)
  const segments = content ? buildUserMessageSegments(ownParts(content)) : buildPlainPromptSegments(preview)
  if (!preview) return null
  return (
    <div className="pointer-events-none absolute inset-0 z-10 @container-size overflow-hidden">
      <div
        ref={layer}
        className="quorvane-sticky-prompt mx-auto max-w-conversation bg-linear-to-b from-content from-75% to-transparent px-[16px] pt-2 pb-3 transition-opacity inert:opacity-0 [@container_(height<9rem)]:hidden"
      >
        <button
          type="button"
          aria-label={t('Jump to prompt: {preview}', { preview })}
          className="quorvane-sticky-prompt__button pointer-events-auto block h-7 w-full truncate rounded-md bg-content-fill px-3 text-start text-chat-meta text-muted transition-colors hover:text-foreground"
          onClick={() => onPress(prompt.id)}
          onWheel={({ nativeEvent }) => forwardWheelToScroller(nativeEvent, scroller)}
        >
          {hasPromptChips(segments) ? <InlineUserContent segments={segments} /> : preview}
        </button>
      </div>
    </div>
  )
}
