/*
 * Draws a scrollbar over a terminal and scrolls the widget when the user drags it. The widget owns
 * the scroll position: its events cause a read into React state, and the thumb is drawn from that
 * state. A drag only tells the widget to scroll, so the thumb moves once the widget reports back.
 */
import type { Terminal } from '@xterm/xterm'
import { ArrowDown } from 'lucide-react'
import { type PointerEvent, useEffect, useState } from 'react'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { clamp } from '../../frame/util/clamp.ts'

const FAR_FROM_BOTTOM_LINES = 15

export function TerminalScrollbar({ widget }: { widget: Terminal }) {
  const [baseY, setBaseY] = useState(0)
  const [viewportY, setViewportY] = useState(0)
  const [rows, setRows] = useState(widget.rows)

  useEffect(() => {
    let frame: number | undefined
    const read = () => {
      frame = undefined
      setBaseY(widget.buffer.active.baseY)
      setViewportY(widget.buffer.active.viewportY)
      setRows(widget.rows)
    }
    // Output can fire many events per frame, so they share one pending read. `read` clears `frame`
    // first, or no later event could schedule another.
    const readSoon = () => void (frame ??= requestAnimationFrame(read))
    const subscriptions = [
      widget.onScroll(readSoon),
      widget.onWriteParsed(readSoon),
      widget.onResize(readSoon),
    ]
    readSoon()
    return () => {
      if (frame !== undefined) cancelAnimationFrame(frame)
      for (const subscription of subscriptions) subscription.dispose()
    }
  }, [widget])

  // Without scrollback there is nothing to scroll, and the thumb's `top` would divide by zero.
  if (baseY === 0) return null
  // With 24 rows and a `baseY` of 76, the thumb fills 24 / 100 = 0.24 of the bar. The minimum
  // keeps it large enough to grab in a long scrollback.
  const share = clamp(rows / (baseY + rows), { min: 0.08, max: 1 })

  function follow({ currentTarget: bar, clientY, pointerId }: PointerEvent) {
    if (!bar.hasPointerCapture(pointerId)) return
    const { top, height } = bar.getBoundingClientRect()
    const place = (clientY - top - (height * share) / 2) / (height * (1 - share))
    widget.scrollToLine(Math.round(clamp(place, { min: 0, max: 1 }) * baseY))
  }

  return (
    <>
      <div
        aria-hidden
        className="group absolute inset-y-0 right-0 z-10 w-(--quorvane-terminal-scrollbar-width) touch-none"
        onPointerMove={follow}
        onPointerDown={(event) => {
          event.preventDefault()
          // Capture before calling `follow`, which ignores pointers without capture so that
          // hovering doesn't scroll.
          event.currentTarget.setPointerCapture(event.pointerId)
          follow(event)
        }}
      >
        <div
          className="absolute inset-x-0.5 rounded-full bg-foreground/20 group-hover:bg-foreground/40"
          style={{ height: `${share * 100}%`, top: `${(viewportY / baseY) * (1 - share) * 100}%` }}
        />
      </div>
      {baseY - viewportY > FAR_FROM_BOTTOM_LINES && (
        <IconButton
          label={t('Scroll to the bottom')}
          variant="secondary"
          className="absolute right-5 bottom-3 z-10 rounded-full shadow-overlay"
          onPress={() => widget.scrollToBottom()}
        >
          <ArrowDown className="size-4" />
        </IconButton>
      )}
    </>
  )
}
