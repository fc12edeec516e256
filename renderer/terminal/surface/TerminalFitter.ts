import { FitAddon } from '@xterm/addon-fit'
import type { Terminal } from '@xterm/xterm'
import type { TerminalSize } from '../../contracts/wire/terminalWatch.ts'

type Options = {
  /** Returns the size of the terminal's pane. Undefined while the terminal isn't visible. */
  readPane: () => { width: number; height: number; baseFontSize: number } | undefined
  /**
   * Whether the widget temporarily has another width, to draw old output as it was printed. The widget must
   * not be resized during that time.
   */
  isBusy: () => boolean
  /**
   * Whether this device may change the terminal's size. With read-only access, it may not, and shows the
   * terminal in the size that it has.
   */
  mayDecide: () => boolean
  onSettled: (size: TerminalSize) => void
  send: (size: TerminalSize) => Promise<unknown>
}

/** For longer output, changes of the size are debounced, because programs redraw everything for each size. */
const LONG_BUFFER_LINES = 200
const REPORT_DELAY_MS = 100
const IDLE_MS = 3000
/** How long output for the old size may still arrive after the host has confirmed the new one. */
const LATE_OUTPUT_MS = 1000
const SMALLEST_FONT = 4

const isSameSize = (one: TerminalSize, other: TerminalSize | undefined) =>
  one.cols === other?.cols && one.rows === other.rows

/**
 * Fits the widget to its pane, and the host's terminal to the widget. While another window determines the
 * size, the widget uses that size, however small the text gets, because a program's screen is unreadable in
 * any other size.
 */
export class TerminalFitter {
  readonly #widget: Terminal
  readonly #options: Options
  readonly #addon = new FitAddon()
  #isScheduled = false
  #reportTimer: ReturnType<typeof setTimeout> | undefined
  #fitted = ''
  #sent: TerminalSize | undefined
  #sending = 0
  #sentAt = 0
  #usedAt = 0
  /** The size set by another window. */
  #foreign: TerminalSize | undefined
  #lateTimer: ReturnType<typeof setTimeout> | undefined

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

  /**
   * Fits the terminal to its pane and reports its size to the host, even if the pane hasn't changed. Another
   * window may have set a different size in the meantime.
   */
  refit(): void {
    this.#fitted = ''
    this.#sent = undefined
    if (this.#options.mayDecide()) this.#foreign = undefined
    this.schedule()
  }

  /** Call this when the user uses the terminal, because the window in use determines its size. */
  noteUse(): void {
    const isBack = Date.now() - this.#usedAt > IDLE_MS
    this.#usedAt = Date.now()
    if (isBack || this.#foreign) this.refit()
  }

  /** Applies the size that the host reports, before the output that was made for it is drawn. */
  follow(size: TerminalSize): void {
    clearTimeout(this.#lateTimer)
    const mayDecide = this.#options.mayDecide()
    const isOwn = mayDecide && this.#isOwn(size)
    if (isOwn ? !this.#foreign : isSameSize(size, this.#foreign)) return
    if (mayDecide && !isOwn) {
      // Ignore the host's size, because this window is about to report its own.
      if (!this.#sent) return
      if (this.#sending > 0 || Date.now() - this.#sentAt < LATE_OUTPUT_MS) {
        this.#lateTimer = setTimeout(() => this.follow(size), LATE_OUTPUT_MS)
        return
      }
    }
    this.#foreign = isOwn ? undefined : size
    this.#fitted = ''
    // Resize immediately, because the output that follows was written for this size.
    this.#fit()
  }

  /**
   * Whether this window has set the size. Also true if the number of rows differs by one, because `nudge`
   * changes it for a moment to make programs redraw.
   */
  #isOwn({ cols, rows }: TerminalSize): boolean {
    return cols === this.#sent?.cols && Math.abs(rows - this.#sent.rows) <= 1
  }

  /** Changes the size and back again, which makes a program redraw its screen. */
  nudge(): void {
    const size = this.#fitted && !this.#options.isBusy() && this.#options.readPane() && this.#size()
    if (!size || !this.#options.mayDecide()) return
    this.#send({ ...size, rows: size.rows + (size.rows > 5 ? -1 : 1) })
    if (this.#foreign) this.#send(size)
    else this.refit()
  }

  #fit(): void {
    const pane = this.#options.readPane()
    if (!pane?.width || !pane.height) return
    if (this.#options.isBusy()) return this.schedule()
    const { width, height, baseFontSize } = pane
    if (this.#fitted === `${width}x${height}`) return
    // If the pane's size changes, the user is working in this window, so it determines the terminal's size
    // again.
    if (this.#fitted && this.#foreign && this.#options.mayDecide()) this.#foreign = this.#sent = undefined
    this.#fitted = `${width}x${height}`

    const widget = this.#widget
    const wasAtBottom = widget.buffer.active.viewportY >= widget.buffer.active.baseY
    const smaller = width < 360 || height < 240 ? 2 : width < 540 || height < 360 ? 1 : 0
    widget.options.fontSize = baseFontSize - smaller
    if (this.#foreign) this.#show(this.#foreign)
    else this.#addon.fit()
    if (wasAtBottom) widget.scrollToBottom()
    clearTimeout(this.#reportTimer)
    if (this.#foreign) return
    if (widget.buffer.normal.length < LONG_BUFFER_LINES) this.#report()
    else this.#reportTimer = setTimeout(() => this.#report(), REPORT_DELAY_MS)
  }

  /**
   * Resizes the terminal to a given size, and shrinks its text until the whole terminal fits into the pane.
   */
  #show({ cols, rows }: TerminalSize): void {
    const { options } = this.#widget
    const lacksRoom = () => {
      const room = this.#addon.proposeDimensions()
      return room !== undefined && (room.cols < cols || room.rows < rows)
    }
    while (options.fontSize! > SMALLEST_FONT && lacksRoom()) options.fontSize! -= 0.5
    this.#widget.resize(cols, rows)
  }

  #report(): void {
    if (this.#options.isBusy()) return this.refit()
    const size = this.#size()
    if (!size || isSameSize(size, this.#sent)) return
    this.#sent = size
    this.#options.onSettled(size)
    if (this.#options.mayDecide()) this.#send(size)
  }

  #send(size: TerminalSize): void {
    this.#sending += 1
    const end = () => {
      this.#sending -= 1
      this.#sentAt = Date.now()
    }
    this.#options.send(size).then(end, end)
  }

  /**
   * Returns the widget's size, limited to 400 columns and 200 rows. Undefined while the pane is still
   * opening.
   */
  #size(): TerminalSize | undefined {
    const { cols, rows } = this.#widget
    return cols < 20 || rows < 5 ? undefined : { cols: Math.min(cols, 400), rows: Math.min(rows, 200) }
  }
}
