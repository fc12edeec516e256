import { FitAddon } from '@xterm/addon-fit'
import type { Terminal } from '@xterm/xterm'
import type { TerminalSize } from '../../contracts/wire/terminalWatch.ts'

type Options = {
  /** None while the terminal is not on screen. */
  readPane: () => { width: number; height: number; baseFontSize: number } | undefined
  /** The widget has another width for the moment. */
  isBusy: () => boolean
  onSettled: (size: TerminalSize) => void
  send: (size: TerminalSize) => void
}

/** Programs draw everything anew for each size, which takes its time once there is much of it. */
const LONG_BUFFER_LINES = 200
const REPORT_DELAY_MS = 100
const IDLE_MS = 3000

/** Keeps the widget as large as its pane, and the host's terminal as large as the widget. */
export class TerminalFitter {
  readonly #widget: Terminal
  readonly #options: Options
  readonly #addon = new FitAddon()
  #isScheduled = false
  #reportTimer: ReturnType<typeof setTimeout> | undefined
  #fitted = ''
  #sent = ''
  #usedAt = 0

  constructor(widget: Terminal, options: Options) {
    this.#widget = widget
    this.#options = options
    widget.loadAddon(this.#addon)
  }

  schedule(): void {
    if (this.#isScheduled) return
    this.#isScheduled = true
    requestAnimationFrame(() => {
      this.#isScheduled = false
      this.#fit()
    })
  }

  /** Also when nothing seems to have changed. */
  refit(): void {
    this.#fitted = this.#sent = ''
    this.schedule()
  }

  /** Another window may have given the terminal its own size meanwhile. The one in use decides. */
  noteUse(): void {
    const isBack = Date.now() - this.#usedAt > IDLE_MS
    this.#usedAt = Date.now()
    if (isBack) this.refit()
  }

  /** Two changes of size make a program draw its screen again. */
  nudge(): void {
    const size = this.#fitted && !this.#options.isBusy() && this.#options.readPane() && this.#size()
    if (!size) return
    this.#options.send({ ...size, rows: size.rows + (size.rows > 5 ? -1 : 1) })
    this.refit()
  }

  #fit(): void {
    const pane = this.#options.readPane()
    if (!pane?.width || !pane.height) return
    if (this.#options.isBusy()) return this.schedule()
    const { width, height, baseFontSize } = pane
    if (this.#fitted === `${width}x${height}`) return
    this.#fitted = `${width}x${height}`

    const widget = this.#widget
    const wasAtBottom = widget.buffer.active.viewportY >= widget.buffer.active.baseY
    const smaller = width < 360 || height < 240 ? 2 : width < 540 || height < 360 ? 1 : 0
    widget.options.fontSize = baseFontSize - smaller
    this.#addon.fit()
    if (wasAtBottom) widget.scrollToBottom()
    clearTimeout(this.#reportTimer)
    if (widget.buffer.normal.length < LONG_BUFFER_LINES) this.#report()
    else this.#reportTimer = setTimeout(() => this.#report(), REPORT_DELAY_MS)
  }

  #report(): void {
    if (this.#options.isBusy()) return this.refit()
    const size = this.#size()
    if (!size || this.#sent === `${size.cols}x${size.rows}`) return
    this.#sent = `${size.cols}x${size.rows}`
    this.#options.onSettled(size)
    this.#options.send(size)
  }

  /** None for a pane that is still opening. */
  #size(): TerminalSize | undefined {
    const { cols, rows } = this.#widget
    return cols < 20 || rows < 5 ? undefined : { cols: Math.min(cols, 400), rows: Math.min(rows, 200) }
  }
}
