import { createStore } from 'zustand'
import { HOST_NOTE_START } from '../../contracts/wire/names.ts'
import type {
  TerminalSize,
  TerminalSnapshot,
  TerminalWatchError,
} from '../../contracts/wire/terminalWatch.ts'
import { translateKnownMessage } from '../../frame/text/knownMessages.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { isHostConnectionError } from '../../runtime/client/errors.ts'
import { terminalUnavailable } from '../feed/CursorSyncedTerminalWatch.ts'
import type { TerminalFeedCallbacks } from '../feed/TerminalWatchFeed.ts'
import { type ReplayPiece, splitReplayByColumns } from './splitReplayByColumns.ts'
import { TerminalInputQueue } from './TerminalInputQueue.ts'
import { TerminalReplaySession, type ReplayWidget } from './TerminalReplaySession.ts'
import { MAX_PENDING_OUTPUT, TerminalWriteQueue } from './TerminalWriteQueue.ts'

/** The connection to one terminal on a host. */
export type TerminalLink = {
  watch: (callbacks: TerminalFeedCallbacks) => () => void
  /** Returns the terminal's previous output. Undefined if `watch` already sends that as a snapshot. */
  readScrollback: () => Promise<string> | undefined
  write: (data: string) => Promise<unknown>
  isCurrent: () => boolean
}

export type TerminalSessionStatus = {
  error: TerminalWatchError | undefined
  inputFailed: boolean
  /** Whether the user has tried to type although the device has read-only access. */
  inputRefused: boolean
  /** Whether the host has sent a snapshot or output. */
  hasStarted: boolean
  /** Whether the connection was lost and no data has arrived since. */
  isDisconnected: boolean
}

export type TerminalSessionListener = {
  onFirstOutput?: () => void
  /** Called with the size for which the following output was written. */
  onSize?: (size: TerminalSize) => void
  /**
   * Called after old output was drawn, so that a full-screen program can be made to redraw its current state.
   */
  onReplayed?: () => void
  /** Called if the host has lost the program, such as after the host crashed. */
  onGone?: () => void
  /** Called after all output has been drawn. */
  onExited?: (exitCode: number | null) => void
}

type Phase =
  /** New output is held back until the old output has been drawn. */
  | { name: 'replaying'; held: string; hasOverflowed: boolean; exit?: { code: number | null } }
  | { name: 'live' }
  /** Output was lost, so nothing is drawn until the next snapshot or reset. */
  | { name: 'broken' }

const MAX_RECOVERIES = 3
/**
 * How long the user must pause before input is accepted again after some was lost. Otherwise the shell would
 * receive the end of a command whose beginning is missing.
 */
const QUIET_MS = 1500

/**
 * Keeps a widget in sync with a terminal on a host, despite gaps, floods of output, resets and reconnects.
 * Also sends the user's input.
 */
export class TerminalSession {
  readonly status = createStore<TerminalSessionStatus>(() => ({
    error: undefined,
    inputFailed: false,
    inputRefused: false,
    hasStarted: false,
    isDisconnected: false,
  }))
  readonly input: TerminalInputQueue
  readonly replay: TerminalReplaySession
  listener: TerminalSessionListener = {}
  readonly #widget: ReplayWidget
  readonly #link: TerminalLink
  readonly #output: TerminalWriteQueue
  #phase: Phase = { name: 'live' }
  #recoveries = 0
  #hasHadOutput = false
  #hasExited = false
  /**
   * The output of a program that the host has lost. It stays above the output of the program that replaces
   * it.
   */
  #past = ''
  #stopWatching = () => {}
  #reopening: ReturnType<typeof setTimeout> | undefined

  constructor(widget: ReplayWidget, link: TerminalLink) {
    this.#widget = widget
    this.#link = link
    this.#output = new TerminalWriteQueue(widget)
    this.replay = new TerminalReplaySession(widget)
    this.input = new TerminalInputQueue({
      // A new tab has the focus before its shell has started, so the user may already be typing. Wait for the
      // shell before sending this.
      write: (data) => this.#whenAnswered().then(() => link.write(data)),
      isCurrent: link.isCurrent,
      onError: () => {
        this.status.setState({ inputFailed: true })
        this.#reopenWhenQuiet()
      },
      onTooLong: () =>
        toast.warning(t('This text is too long for a terminal. Save it as a file and use that instead.')),
    })
  }

  /** Starts to watch the terminal. Shows the given text until the host answers. */
  start(initialScrollback?: string): void {
    if (initialScrollback) this.#draw([{ data: initialScrollback }])
    this.#watch()
    if (initialScrollback === undefined) this.#readScrollback()
  }

  type(data: string): void {
    if (this.replay.shouldDropReply(data)) return
    this.input.enqueue(data)
    if (this.#reopening !== undefined) this.#reopenWhenQuiet()
  }

  /**
   * Saves the output of a program that the host has lost, to show it above the output of the next program.
   * This window has the only copy.
   */
  keepPast(): void {
    const notice = t('This shell ended when its host stopped. A new one is starting.')
    // A Windows console starts by erasing the screen, so move the old output to the scrollback.
    this.#widget.options.scrollOnEraseInDisplay = true
    this.#past = `${readText(this.#widget)}\r\n\r\n\x1b[2m${notice}\x1b[22m\r\n\r\n`
  }

  /**
   * Adds a note that the program has ended. Otherwise its screen would look as if it still accepted input.
   * Call this only if no other program follows.
   */
  noteLoss(): void {
    if (this.#hasExited) return
    this.#hasExited = true
    this.#output.write(`${toLastLine(this.#widget)}${HOST_NOTE_START}${t('This program has ended.')}\r\n`)
  }

  dispose(): void {
    this.#phase = { name: 'broken' }
    this.#cancelReopening()
    this.#stopWatching()
    this.replay.cancel()
    this.#output.clear()
  }

  #watch(): void {
    this.#stopWatching()
    this.#stopWatching = this.#link.watch({
      onSize: (size) => this.listener.onSize?.(size),
      onOutput: (data) => this.#takeOutput(data),
      onSnapshot: (snapshot) => this.#takeSnapshot(snapshot),
      onExited: (code) => this.#takeExit(code),
      onResync: () => this.#readScrollback(),
      onDisconnected: () => {
        this.input.stop()
        this.status.setState({ isDisconnected: !this.#hasExited })
        // After a reconnect, the host sends a snapshot by itself, so cancel the pending request for one.
        this.#cancelReopening()
      },
      onWatchError: (error) => {
        this.input.stop()
        this.status.setState({ error })
        if (error.code === 'not-found' && this.status.getState().hasStarted) this.listener.onGone?.()
      },
      onReset: () => {
        this.#recoveries = 0
        this.#hasHadOutput = false
        this.#reopenInput()
        this.#draw([])
      },
    })
  }

  #takeOutput(output: string): void {
    const data = translateNotes(output)
    const phase = this.#phase
    if (this.status.getState().isDisconnected) this.status.setState({ isDisconnected: false })
    if (!this.#hasHadOutput) {
      this.#hasHadOutput = true
      this.status.setState({ hasStarted: true })
      this.listener.onFirstOutput?.()
    }
    if (phase.name === 'replaying') {
      phase.hasOverflowed ||= phase.held.length + data.length > MAX_PENDING_OUTPUT
      phase.held = phase.hasOverflowed ? '' : phase.held + data
    } else if (phase.name === 'live') {
      if (this.#output.idle) this.#recoveries = 0
      if (!this.#output.write(data)) this.#recover()
    }
  }

  #takeSnapshot({ data, fromCursor, columnChanges, processState, terminalSize }: TerminalSnapshot): void {
    // The program may have been restarted while disconnected, so reopen the input even after an exit.
    if (!this.input.isOpen) this.#reopenInput()
    this.status.setState({ error: undefined, hasStarted: true, isDisconnected: false })
    // Ignore the host's size after the program has ended. The user then only reads its output, which can be
    // fitted to the window.
    if (terminalSize && processState !== 'exited') this.listener.onSize?.(terminalSize)
    this.#draw(splitReplayByColumns(data, fromCursor, columnChanges))
    if (processState === 'exited') this.#takeExit(null)
  }

  #takeExit(code: number | null): void {
    const phase = this.#phase
    this.#hasExited = true
    this.input.dispose()
    if (phase.name === 'replaying') return void (phase.exit = { code })
    this.#output.flush()
    this.#widget.write('', () => this.#phase === phase && this.listener.onExited?.(code))
  }

  /**
   * After input was lost, the terminal accepts no more input until it receives a snapshot. Requests one when
   * the user pauses typing, because the host only sends a snapshot by itself after a reconnect.
   */
  #reopenWhenQuiet(): void {
    this.#cancelReopening()
    this.#reopening = setTimeout(() => {
      this.#reopening = undefined
      if (this.status.getState().inputFailed) this.#watch()
    }, QUIET_MS)
  }

  #cancelReopening(): void {
    clearTimeout(this.#reopening)
    this.#reopening = undefined
  }

  #reopenInput(): void {
    this.#hasExited = false
    this.#cancelReopening()
    this.input.reset()
    this.status.setState({ error: undefined, inputFailed: false, isDisconnected: false })
  }

  #holdOutput(): Extract<Phase, { name: 'replaying' }> {
    this.#output.clear()
    this.replay.cancel()
    return (this.#phase = { name: 'replaying', held: '', hasOverflowed: false })
  }

  #draw(pieces: readonly ReplayPiece[], phase = this.#holdOutput()): void {
    const shown = pieces.map((piece) => ({ ...piece, data: translateNotes(piece.data) }))
    this.replay.begin(this.#past ? [{ data: this.#past }, ...shown] : shown, () => {
      if (phase.hasOverflowed) this.#recover()
      else {
        this.#phase = { name: 'live' }
        this.#output.write(phase.held)
      }
      if (phase.exit) this.#takeExit(phase.exit.code)
      else if (pieces.length > 0 && !phase.hasOverflowed) this.listener.onReplayed?.()
    })
  }

  #readScrollback(): void {
    const reading = this.#link.readScrollback()
    if (!reading) return
    const phase = this.#holdOutput()
    reading.then(
      (data) => {
        if (this.#phase !== phase) return
        this.status.setState({ error: undefined, isDisconnected: false })
        this.#draw(data ? [{ data }] : [], phase)
      },
      // If the host is offline, the program may still be running, so the terminal must not count as ended.
      (error: unknown) => this.#phase === phase && this.#break(isHostConnectionError(error)),
    )
  }

  /** Starts again from the host's current state, because more output arrived than could be drawn. */
  #recover(): void {
    this.#recoveries += 1
    const mayRetry = this.#recoveries <= MAX_RECOVERIES
    this.#break(mayRetry)
    if (!mayRetry) return
    this.#watch()
    this.#readScrollback()
  }

  #break(retryable: boolean): void {
    this.#output.clear()
    this.#phase = { name: 'broken' }
    this.status.setState({ error: terminalUnavailable(retryable) })
  }

  /**
   * Resolves when the host has answered for the first time. Input typed before that must be sent even if the
   * user closes the pane. So this watches the terminal by itself, and doesn't depend on the pane. Input from
   * the terminal's next pane is sent afterwards.
   */
  async #whenAnswered(): Promise<void> {
    const { hasStarted, error } = this.status.getState()
    if (hasStarted || error) return
    let stopWatching = () => {}
    await new Promise<void>((resolve) => {
      const answer = () => resolve()
      stopWatching = this.#link.watch({
        onOutput: answer,
        onSnapshot: answer,
        onWatchError: answer,
        onDisconnected: answer,
      })
    })
    stopWatching()
  }
}

/** Translates the English notes that the host adds to a terminal's output. */
function translateNotes(output: string): string {
  const translate = (line: string) => translateKnownMessage(line)
  return output
    .split(HOST_NOTE_START)
    .map((text, index) => (index > 0 ? text.replace(/^[^\r\n]+/, translate) : text))
    .join(HOST_NOTE_START)
}

/**
 * Returns the sequences that move the cursor to the last line with text and reset the scroll region, because
 * the program may have changed both.
 */
function toLastLine({ buffer: { active }, rows }: ReplayWidget): string {
  let row = rows
  while (row > 1 && !active.getLine(active.baseY + row - 1)?.translateToString(true)) row -= 1
  return `\x1b[r\x1b[${row}H`
}

/**
 * Returns the screen and its scrollback as plain text. Excludes the alternate screen, which full-screen
 * programs use.
 */
function readText({ buffer: { normal } }: ReplayWidget): string {
  const lines: string[] = []
  for (let row = 0; row < normal.length; row++) {
    const line = normal.getLine(row)
    const text = line?.translateToString(!normal.getLine(row + 1)?.isWrapped) ?? ''
    if (line?.isWrapped) lines.push((lines.pop() ?? '') + text)
    else lines.push(text)
  }
  return lines.join('\r\n').trimEnd()
}
