/*
 * Shows an agent's reasoning as a line that can be opened. While closed, the line carries a short
 * summary. Once opened, the full text appears below it in a quote box, which follows the text as
 * it streams and becomes a plain scrollable box when the thinking ends.
 */
import { Brain } from 'lucide-react'
import { usePulsingPathsRef } from '../../agents/icon/useAnimationClock.ts'
import { msg, t } from '../../frame/text/t.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import { MarkdownOrPlainText } from '../markdown/MarkdownOrPlainText.tsx'
import { StreamingMarkdownText } from '../markdown/StreamingMarkdownText.tsx'
import { useStickToBottomBox } from '../scroll/useStickToBottomBox.ts'
import { reasoningSummary } from './reasoningSummary.ts'
import { LineButton, LineIcon, LineSeparator, useRowDisclosure } from './RowLine.tsx'
import { ShimmerLabel } from './ShimmerLabel.tsx'

/**
 * Shared by both boxes, so that the text keeps its size and position when the streaming box is
 * replaced by the finished one.
 */
const QUOTE =
  'ms-1.5 mt-1 mb-1.5 max-h-64 overflow-y-auto border-s border-dashed border-border ps-3.75 text-muted italic [scrollbar-gutter:stable]'

/** The agent's thinking as one line that expands to the whole text. Used alone and in a group. */
export function ReasoningRow({ item, isLive }: { item: RuntimeItem; isLive: boolean }) {
  const [isOpen, toggle] = useRowDisclosure()
  // Both conditions matter: an item that never completed stops pulsing and reads as a finished
  // thought once `isLive` is false.
  const isThinking = isLive && item.state !== 'completed'
  const icon = usePulsingPathsRef(isThinking)
  const text = item.streams.reasoning_text ?? ''
  // Left empty while the row is open, because the full text is then visible below.
  const summary = isOpen ? '' : reasoningSummary(text, isThinking)
  return (
    <div>
      <LineButton isExpanded={isOpen} onClick={toggle}>
        <LineIcon ref={icon} icon={Brain} />
        <ShimmerLabel isRunning={isThinking} className="shrink-0">
          {isThinking ? t(msg('Thinking', 'an agent does it now')) : t('Thought')}
        </ShimmerLabel>
        {summary && <LineSeparator />}
        {summary && <span className="truncate pe-0.5 italic">{summary}</span>}
      </LineButton>
      {isOpen &&
        /\S/.test(text) &&
        (isThinking ? <StreamingReasoningText text={text} /> : <ReasoningTextQuote text={text} />)}
    </div>
  )
}

export function ReasoningTextQuote({ text }: { text: string }) {
  return (
    <div tabIndex={0} className={QUOTE}>
      <MarkdownOrPlainText text={text} />
    </div>
  )
}

/**
 * The outer element scrolls and the inner one grows with the text, so the hook needs a ref to
 * each.
 */
function StreamingReasoningText({ text }: { text: string }) {
  const { scrollRef, contentRef } = useStickToBottomBox()
  return (
    <div ref={scrollRef} tabIndex={0} className={QUOTE}>
      <div ref={contentRef}>
        <StreamingMarkdownText text={text} isStreaming />
      </div>
    </div>
  )
}
