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

/** The way to one terminal of a host. */
export type TerminalLink = {
  watch: (callbacks: TerminalFeedCallbacks) => () => void
  /** Nothing while the watch brings snapshots by itself. */
  readScrollback: () => Promise<string> | undefined
  write: (data: string) => Promise<unknown>
  isCurrent: () => boolean
}

export type TerminalSessionStatus = {
  error: TerminalWatchError | undefined
  inputFailed: boolean
  /** Somebody typed who may only watch. */
  inputRefused: boolean
  /** The host has answered with a snapshot or with output. */
  hasStarted: boolean
  /** The connection is gone, and nothing has come over the next one yet. */
  isDisconnected: boolean
}

export type TerminalSessionListener = {
  onFirstOutput?: () => void
  /** For which the output that comes now was written. */
  onSize?: (size: TerminalSize) => void
  /** Old output was drawn; a program that fills the screen should draw its present state over it. */
  onReplayed?: () => void
  /** The host has lost the program, as after a crash of its own. */
  onGone?: () => void
  /** Only once all output has been drawn. */
  onExited?: (exitCode: number | null) => void
}

type Phase =
  /** Live output is held back until the old has been drawn. */
  | { name: 'replaying'; held: string; hasOverflowed: boolean; exit?: { code: number | null } }
  | { name: 'live' }
  /** Output was lost: nothing is drawn before the next snapshot or reset. */
  | { name: 'broken' }

const MAX_RECOVERIES = 3
/** Whoever goes on typing would send the end of a command whose beginning got lost. */
const QUIET_MS = 1500

/** Keeps a widget equal to a terminal of a host, through gaps, floods, resets and reconnects, and carries its input. */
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
  /** What a program that the host has lost had shown. It stays above all that comes after. */
  #past = ''
  #stopWatching = () => {}
  #reopening: ReturnType<typeof setTimeout> | undefined

  constructor(widget: ReplayWidget, link: TerminalLink) {
    this.#widget = widget
    this.#link = link
    this.#output = new TerminalWriteQueue(widget)
    this.replay = new TerminalReplaySession(widget)
    this.input = new TerminalInputQueue({
      // A new tab has the keyboard before its shell is there.
      write: (data) => this.#whenAnswered().then(() => link.write(data)),
      isCurrent: link.isCurrent,
      onError: () => {
        this.status.setState({ inputFailed: true })
        this.#reopenWhenQuiet()
      },
      onTooLong: () =>
        toast.warning(t('This is too much for a terminal. Put it into a file, and name that instead.')),
    })
  }

  /** The text is shown until the host has told better. */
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

  /** For a terminal whose next program is another one: the host no longer has this one's output. */
  keepPast(): void {
    const notice = t('This shell ended with its host. A new one follows.')
    // A Windows console begins by erasing the screen.
    this.#widget.options.scrollOnEraseInDisplay = true
    this.#past = `${readText(this.#widget)}\r\n\r\n\x1b[2m${notice}\x1b[22m\r\n\r\n`
  }

  /** Where no other program follows by itself: what this one has drawn looks as if it still took keys. */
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
        // The next connection brings a snapshot by itself.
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
    // Also after an exit: the program may have been started again while the connection was away.
    if (!this.input.isOpen) this.#reopenInput()
    this.status.setState({ error: undefined, hasStarted: true, isDisconnected: false })
    // What an ended program has left is there to be read, and nobody decides on its size any more.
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

  /** Where only keys got lost, and the connection was not, nobody else would ask for the snapshot that ends this. */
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
      // A terminal whose host is away may still run: closing it would end what runs there.
      (error: unknown) => this.#phase === phase && this.#break(isHostConnectionError(error)),
    )
  }

  /** More came than could be drawn: begin again with what the host shows now. */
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

  /** By a watch of its own: the pane may go before the host answers, and the keys of the next one wait for these. */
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

/** The host speaks English. */
function translateNotes(output: string): string {
  const translate = (line: string) => translateKnownMessage(line)
  return output
    .split(HOST_NOTE_START)
    .map((text, index) => (index > 0 ? text.replace(/^[^\r\n]+/, translate) : text))
    .join(HOST_NOTE_START)
}

/** The program may have left the cursor anywhere, and lines that don't scroll. */
function toLastLine({ buffer: { active }, rows }: ReplayWidget): string {
  let row = rows
  while (row > 1 && !active.getLine(active.baseY + row - 1)?.translateToString(true)) row -= 1
  return `\x1b[r\x1b[${row}H`
}

/** Without its colours, and without the lines that a program draws over the whole screen. */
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
