import type { Terminal } from '@xterm/xterm'
import { clamp } from '../../frame/util/clamp.ts'
import { TAP_SLOP_PX } from './followTappedLink.ts'

const HOLD_MS = 500

/** A range of cells. Positions are counted from the start of the buffer, row by row. */
type Span = { from: number; to: number }

/**
 * Lets the user select text with a finger. A long press selects a word, and dragging extends the selection.
 * Then the menu opens, because it is the only way to copy and paste by touch.
 */
export function selectByTouch(pane: HTMLElement, widget: Terminal): () => void {
  const listening = new AbortController()
  const options = { signal: listening.signal, capture: true, passive: false }
  let start: Touch | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let word: Span | undefined
  let isSelecting = false

  function begin({ touches }: TouchEvent) {
    end()
    if (touches.length !== 1) return
    start = touches[0]
    timer = setTimeout(() => {
      isSelecting = true
      word = start && wordAt(widget, cellBelow(widget, start))
      if (word) select(widget, word)
      else widget.clearSelection()
    }, HOLD_MS)
  }
  function move(event: TouchEvent) {
    const finger = event.touches[0]!
    if (!isSelecting) {
      const strayed = start ? Math.hypot(finger.clientX - start.clientX, finger.clientY - start.clientY) : 0
      if (strayed > TAP_SLOP_PX) clearTimeout(timer)
      return
    }
    take(event)
    const cell = cellBelow(widget, finger)
    if (word) select(widget, { from: Math.min(word.from, cell), to: Math.max(word.to, cell) })
  }
  function lift(event: TouchEvent) {
    const opensMenu = isSelecting
    end()
    if (!opensMenu) return
    take(event)
    const { clientX, clientY } = event.changedTouches[0]!
    // Open the menu from the pane. If the event started at the widget, the widget would change the selection.
    pane.dispatchEvent(new MouseEvent('contextmenu', { clientX, clientY, bubbles: true, cancelable: true }))
  }
  function end() {
    clearTimeout(timer)
    isSelecting = false
    start = word = undefined
  }

  pane.addEventListener('touchstart', begin, options)
  pane.addEventListener('touchmove', move, options)
  pane.addEventListener('touchend', lift, options)
  pane.addEventListener('touchcancel', end, options)
  // Some systems open a context menu during a long press. Suppress it, because the terminal opens its own
  // menu when the finger is lifted.
  pane.addEventListener('contextmenu', (event) => start && take(event), options)
  return () => {
    end()
    listening.abort()
  }
}

/** Prevents all other handling of an event, such as scrolling, taps and menus. */
function take(event: Event) {
  event.preventDefault()
  event.stopImmediatePropagation()
}

function cellBelow({ element, buffer, cols, rows }: Terminal, { clientX, clientY }: Touch): number {
  const { left, top, width, height } = element!.querySelector('.xterm-screen')!.getBoundingClientRect()
  const column = clamp(Math.floor(((clientX - left) / width) * cols), { min: 0, max: cols - 1 })
  const row = clamp(Math.floor(((clientY - top) / height) * rows), { min: 0, max: rows - 1 })
  return (buffer.active.viewportY + row) * cols + column
}

/** Returns the word at a cell, or undefined between words. A word can continue on the next line. */
function wordAt({ buffer, cols, options }: Terminal, cell: number): Span | undefined {
  const lineOf = (at: number) => buffer.active.getLine(Math.floor(at / cols))
  const isInWord = (at: number) => {
    const found = lineOf(at)?.getCell(at % cols)
    // The second half of a wide character has no text, but belongs to the word, too.
    return (
      found?.getWidth() === 0 || (!!found?.getChars() && !options.wordSeparator!.includes(found.getChars()))
    )
  }
  const goesOn = (at: number) => (at % cols > 0 || lineOf(at)?.isWrapped === true) && isInWord(at)
  if (!isInWord(cell)) return undefined
  let [from, to] = [cell, cell]
  while (goesOn(from) && isInWord(from - 1)) from -= 1
  while (goesOn(to + 1)) to += 1
  return { from, to }
}

const select = (widget: Terminal, { from, to }: Span) =>
  widget.select(from % widget.cols, Math.floor(from / widget.cols), to - from + 1)
