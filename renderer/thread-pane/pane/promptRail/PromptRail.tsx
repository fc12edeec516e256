/*
 * Draws a column of ticks into the pane through a portal, when the margin is wide enough. A window
 * of up to 24 prompts follows the last prompt in view, until hover, focus or the wheel sets a
 * centre of its own. That centre and the hovered position are cleared together, shortly after the
 * pointer or focus has left. The hovered position also selects the prompt and answer in the
 * preview card.
 */
import { useEffect, useEffectEvent, useRef, useState, type KeyboardEvent } from 'react'
import { createPortal, flushSync } from 'react-dom'
import { t } from '../../../frame/text/t.ts'
import { clamp } from '../../../frame/util/clamp.ts'
import { assistantItemText } from '../../../state/conversation/projection/assistantText.ts'
import type { TimelineEntry } from '../../../state/conversation/projection/timelineEntries.ts'
import { contentSearchText } from '../../../timeline/rows/itemPlainText.ts'
import { readRuntimeItem } from '../../../timeline/useRuntimeItem.ts'
import { withoutMarkup } from '../../../contracts/helpers/textMatches.ts'
import { forwardWheelToScroller } from './forwardWheelToScroller.ts'
import { previewOf, promptPositionAt, railWindow, WINDOW_TICKS, type RailPrompt } from './railPrompts.ts'
import { usePaneGutter } from './usePaneGutter.ts'
import type { VisibleRange } from './useVisibleEntryRange.ts'

/**
 * Height of a tick and distance to the next one, in pixels. A full window of 24 ticks is 288
 * pixels high.
 */
const PITCH = 12
/** Number of prompt marks that fade out beyond each end of the visible range. */
const OVERHANG = 4
/**
 * Narrowest margin in pixels in which the rail is shown.
 */
const MIN_GUTTER = 44
/**
 * Wheel distance that moves the window by one prompt.
 */
const WHEEL_STEP = 24
/**
 * Gives the pointer or focus time to reach another tick, whose `show` cancels the timer, so the
 * card doesn't flicker in between.
 */
const HIDE_DELAY_MS = 150

type Props = {
  threadId: string
  entries: readonly TimelineEntry[]
  prompts: RailPrompt[]
  range: VisibleRange
  scroller: HTMLElement
  pendingPromptId: string | undefined
  onJumpToPrompt: (promptId: string) => void
}

/** Shows a tick for each prompt in the margin of the pane. */
export function PromptRail(props: Props) {
  const place = usePaneGutter(props.scroller)
  return place && place.gutter >= MIN_GUTTER ? createPortal(<Rail {...props} />, place.pane) : null
}

function Rail({ threadId, entries, prompts, range, scroller, pendingPromptId, onJumpToPrompt }: Props) {
  const rail = useRef<HTMLDivElement>(null)
  const [hovered, setHovered] = useState<number>()
  // While this is undefined, the window follows the conversation.
  const [chosenCentre, setCentre] = useState<number>()
  const wheelRest = useRef(0)
  const hideTimer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const isPointedAt = useRef(false)

  const bounds = { min: 0, max: prompts.length - 1 }
  // This may be -1 above the first prompt, which still works as a lower limit. `active` is clamped
  // because it names the tick that is highlighted and reachable with Tab.
  const firstInView = promptPositionAt(prompts, range.first)
  const active = clamp(promptPositionAt(prompts, range.last), bounds)
  // With 40 prompts and a centre of 30, `start` is limited to 16 and `end` is 40. The fading marks
  // then begin at 12.
  const { start, end } = railWindow(prompts.length, chosenCentre ?? active)
  const from = Math.max(0, start - OVERHANG)

  function show(position: number): void {
    clearTimeout(hideTimer.current)
    setHovered(position)
    // While the user points at the list, keep the same prompt in its center. Otherwise, a jump to a prompt
    // would move the marks away from the pointer.
    setCentre((centre) => centre ?? active)
  }
  function hideSoon(): void {
    clearTimeout(hideTimer.current)
    hideTimer.current = setTimeout(() => {
      setHovered(undefined)
      setCentre(undefined)
      wheelRest.current = 0
    }, HIDE_DELAY_MS)
  }

  // An effect event sees the current prompts and window, although the listener below is attached
  // only once.
  const handleWheel = useEffectEvent((event: WheelEvent) => {
    // All prompts are already visible here, so the wheel scrolls the conversation instead.
    if (prompts.length <= WINDOW_TICKS) return forwardWheelToScroller(event, scroller)
    if (event.ctrlKey || event.deltaY === 0) return
    event.preventDefault()
    // The rest counts only in the same direction. After 20, a further 10 makes 30: one step, with
    // 6 left over. A turn of -10 would instead start afresh at -10.
    const turned = event.deltaY + (wheelRest.current * event.deltaY > 0 ? wheelRest.current : 0)
    wheelRest.current = turned % WHEEL_STEP
    // Steps count from the window shown, not from the chosen centre. At either end the centre can
    // lie beyond what moves the window, and turning back would otherwise seem to do nothing at
    // first.
    setCentre(clamp(start + WINDOW_TICKS / 2 + Math.trunc(turned / WHEEL_STEP), bounds))
  })
  useEffect(() => {
    const listening = new AbortController()
    // React attaches its wheel listeners as passive, and `preventDefault` has no effect in those,
    // so this one is added directly.
    rail.current?.addEventListener('wheel', (event) => handleWheel(event), {
      passive: false,
      signal: listening.signal,
    })
    return () => {
      listening.abort()
      clearTimeout(hideTimer.current)
    }
  }, [])

  function handleKeyDown(event: KeyboardEvent, position: number): void {
    if (event.key !== 'ArrowUp' && event.key !== 'ArrowDown') return
    event.preventDefault()
    const next = clamp(position + (event.key === 'ArrowUp' ? -1 : 1), bounds)
    // Render the moved window at once, because the next tick may not be drawn yet and the query
    // below would miss it.
    if (next < start || next >= end) flushSync(() => setCentre(next))
    rail.current
      ?.querySelector<HTMLElement>(`[data-prompt-rail-tick="${next}"]`)
      ?.focus({ preventScroll: true })
  }

  // Prefers the loaded message, and falls back to the text from the index if the message isn't
  // loaded or has no text.
  const promptPreview = ({ id, text }: RailPrompt) =>
    previewOf(contentSearchText(readRuntimeItem(threadId, id)?.payload) || text)
  // The wheel can move the window away from the hovered position, and the card is then hidden.
  const previewed = hovered !== undefined && hovered >= start && hovered < end ? prompts[hovered] : undefined
  return (
    <div
      ref={rail}
      role="toolbar"
      aria-orientation="vertical"
      aria-label={t('Prompts')}
      tabIndex={-1}
      className="absolute start-3 top-1/2 z-10 w-6 -translate-y-1/2 outline-none"
      style={{ height: (end - start) * PITCH }}
      onPointerEnter={() => (isPointedAt.current = true)}
      onPointerLeave={() => {
        isPointedAt.current = false
        hideSoon()
      }}
    >
      {prompts.slice(from, end + OVERHANG).map((prompt, offset) => {
        const position = from + offset
        // 0 inside the window, 1 to 4 in the overhang. Two places before `start`, the opacity is 1
        // - 2/5 = 0.6.
        const beyond = Math.max(0, start - position, position - end + 1)
        const isInView = position >= firstInView && position <= active
        // 1 for the hovered tick, 2/3 and 1/3 for the next two on each side, then 0. A direct
        // neighbour is scaled to 0.35 + 0.65 × 2/3, about 0.78 of the full width.
        const nearness = hovered === undefined ? 0 : Math.max(0, 1 - Math.abs(position - hovered) / 3)
        const strength =
          position === hovered || position === active ? 'opacity-100' : isInView ? 'opacity-70' : 'opacity-25'
        return (
          <button
            key={prompt.id}
            type="button"
            data-prompt-rail-tick={position}
            aria-label={t('Jump to prompt: {preview}', { preview: promptPreview(prompt) })}
            aria-current={position === active || undefined}
            tabIndex={position === active ? 0 : -1}
            className="absolute inset-x-0 top-0 flex items-center rounded-xs transition"
            style={{
              height: PITCH,
              translate: `0 ${(position - start) * PITCH}px`,
              opacity: 1 - beyond / (OVERHANG + 1),
            }}
            onPointerEnter={() => show(position)}
            onFocus={() => show(position)}
            // After a press, the focus returns to the composer, but the pointer is still on this mark.
            onBlur={() => isPointedAt.current || hideSoon()}
            onKeyDown={(event) => handleKeyDown(event, position)}
            onClick={() => onJumpToPrompt(prompt.id)}
          >
            <span
              className={`h-0.5 w-full origin-left bg-foreground transition duration-150 ${strength} ${prompt.id === pendingPromptId ? 'animate-pulse' : ''}`}
              style={{ scale: `${Math.max(position === active ? 0.6 : 0.35, 0.35 + 0.65 * nearness)} 1` }}
            />
          </button>
        )
      })}
      {previewed && (
        <PromptRailPreviewCard
          top={(hovered! - start + 0.5) * PITCH}
          prompt={promptPreview(previewed)}
          answer={answerPreview(threadId, entries, previewed, prompts[hovered! + 1])}
        />
      )}
    </div>
  )
}

function PromptRailPreviewCard({ top, prompt, answer }: { top: number; prompt: string; answer: string }) {
  // Without either text the card would be an empty box.
  if (!prompt && !answer) return null
  return (
    <div
      className="quorvane-prompt-rail-card pointer-events-none absolute start-8 flex w-72 -translate-y-1/2 flex-col gap-1 rounded-panel border border-border bg-overlay px-3 py-2 wrap-anywhere shadow-overlay"
      style={{ top }}
    >
      <p className="line-clamp-2 text-sm">{prompt}</p>
      {answer && <p className="line-clamp-3 text-xs text-muted">{answer}</p>}
    </div>
  )
}

/** Returns the beginning of the agent's answer to a prompt, which is its last message in that turn. */
function answerPreview(
  threadId: string,
  entries: readonly TimelineEntry[],
  prompt: RailPrompt,
  next: RailPrompt | undefined,
): string {
  if (prompt.loadedIndex === null) return ''
  // The turn ends before the next prompt, or with the last entry if there is none.
  const items = entries
    .slice(prompt.loadedIndex, next?.loadedIndex ?? undefined)
    .map(({ id }) => readRuntimeItem(threadId, id))
  const answer = items.findLast((item) => item?.type === 'assistant_message')
  // Cut before removing the markup, so that a very long answer isn't processed whole for a short
  // preview.
  return answer ? previewOf(withoutMarkup(assistantItemText(answer).slice(0, 600))) : ''
}
