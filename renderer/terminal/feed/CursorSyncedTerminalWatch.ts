import type { HostSocketClientMessage } from '../../contracts/wire/frames.ts'
import type {
  OutputCursor,
  TerminalSize,
  TerminalSnapshot,
  TerminalWatchError,
  TerminalWatchRequest,
  TerminalWatchResult,
} from '../../contracts/wire/terminalWatch.ts'
import { jitteredBackoffDelay } from '../../contracts/wire/timings.ts'
import { classifyFrame, type OutputFrame } from './classifyFrame.ts'
import { RETAINED_UNITS, RetainedOutput } from './RetainedOutput.ts'

export type WatchOutlet = {
  send: (message: HostSocketClientMessage) => void
  onSize: (size: TerminalSize) => void
  onOutput: (data: string) => void
  onSnapshot: (snapshot: TerminalSnapshot) => void
  onWatchError: (error: TerminalWatchError) => void
}

const BASELINE_DEADLINE_MS = 10_000
const MAX_PENDING_FRAMES = 4096
const MAX_RETRIES = 5
const MAX_RESYNCS_WITHOUT_PROGRESS = 3

export const terminalUnavailable = (retryable: boolean): TerminalWatchError => ({
  status: 'error',
  code: 'unavailable',
  retryable,
})

/**
 * Watches one terminal. Watchers receive a snapshot, and then each character exactly once and in order. If
 * frames are missing, they receive a new snapshot.
 */
export class CursorSyncedTerminalWatch {
  protected readonly id: string
  protected readonly outlet: WatchOutlet
  protected retained: RetainedOutput | undefined
  /** The id of the current request. Answers with other ids belong to abandoned requests. */
  #watchId: string | undefined
  /** The output that arrived before the initial snapshot. Only set while waiting for that snapshot. */
  #early: { frames: OutputFrame[]; units: number } | undefined
  /** The time limit for the initial snapshot, or the delay before a retry. */
  #timer: ReturnType<typeof setTimeout> | undefined
  #retries = 0
  #resyncs = 0
  #stoppedWith: TerminalWatchError | undefined

  constructor(id: string, outlet: WatchOutlet) {
    this.id = id
    this.outlet = outlet
  }

  get currentSnapshot(): TerminalSnapshot | undefined {
    return this.retained?.snapshot()
  }

  get currentError(): TerminalWatchError | undefined {
    return this.#stoppedWith
  }

  /** Starts to watch the terminal, or watches it again after a reconnect or a reset. */
  rearm(): void {
    this.#stoppedWith = undefined
    this.#retries = this.#resyncs = 0
    this.#begin()
  }

  /** Stops watching. The retained output stays, so that the watch can continue from there. */
  suspend(): void {
    clearTimeout(this.#timer)
    this.#watchId = this.#early = undefined
  }

  /**
   * Stops watching and discards the retained output, for instance because a new process uses the terminal's
   * id.
   */
  invalidate(): void {
    this.suspend()
    this.retained = this.#stoppedWith = undefined
  }

  markExited(): void {
    if (this.retained) this.retained.processState = 'exited'
  }

  handleResult(watchId: string, result: TerminalWatchResult): void {
    if (!this.isAwaiting(watchId)) return
    if (result.status === 'ready') this.#install(result)
    else if (result.retryable) this.#retry(result)
    else this.#stop(result)
  }

  handleFrame({ watchId, ...cursor }: OutputCursor, data: string): void {
    if (watchId !== this.#watchId) return
    const frame = { ...cursor, data }
    if (!this.#early) return this.#apply(frame)
    if (data === '') return
    this.#early.frames.push(frame)
    this.#early.units += data.length
    if (this.#early.units > RETAINED_UNITS || this.#early.frames.length > MAX_PENDING_FRAMES) this.resync()
  }

  handleUntaggedFrame(): void {
    if (this.#watchId) this.resync()
  }

  protected request(watchId: string): TerminalWatchRequest {
    return { version: 1, watchId }
  }

  protected isAwaiting(watchId: string): boolean {
    return watchId === this.#watchId && this.#early !== undefined
  }

  protected armDeadline(): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.#retry(terminalUnavailable(true)), BASELINE_DEADLINE_MS)
  }

  protected resync(): void {
    this.#resyncs += 1
    if (this.#resyncs > MAX_RESYNCS_WITHOUT_PROGRESS) this.#stop(terminalUnavailable(false))
    else this.#begin()
  }

  #begin(): void {
    this.#watchId = crypto.randomUUID()
    this.#early = { frames: [], units: 0 }
    this.armDeadline()
    this.outlet.send({ type: 'terminal-watch', id: this.id, cursorSync: this.request(this.#watchId) })
  }

  #install(snapshot: TerminalSnapshot): void {
    const { retained: before } = this
    const watchId = this.#watchId
    const frames = this.#early?.frames ?? []
    clearTimeout(this.#timer)
    this.#early = undefined
    this.#retries = 0
    const isProgress = before?.generation !== snapshot.generation || snapshot.toCursor > before.cursor
    if (snapshot.generation !== null && isProgress) this.#resyncs = 0
    this.retained = new RetainedOutput(snapshot)
    this.outlet.onSnapshot(snapshot)
    for (const frame of frames) if (this.#watchId === watchId) this.#apply(frame)
  }

  #apply(frame: OutputFrame): void {
    if (!this.retained) return
    const verdict = classifyFrame(this.retained, frame)
    if (verdict.kind === 'resync') return this.resync()
    const { terminalColumns: cols, terminalRows: rows } = frame
    // Apply the size before checking for new output, because an empty frame reports only the size.
    if (cols && rows && frame.toCursor >= this.retained.cursor)
      this.outlet.onSize((this.retained.terminalSize = { cols, rows }))
    if (verdict.kind !== 'append') return
    this.#resyncs = 0
    this.retained.append(verdict.data, cols)
    this.outlet.onOutput(verdict.data)
  }

  #retry(error: TerminalWatchError): void {
    this.#retries += 1
    if (this.#retries > MAX_RETRIES) return this.#stop(terminalUnavailable(false))
    this.suspend()
    // Set the timer before calling the watchers, because a watcher that leaves during the call must be able
    // to clear it.
    this.#timer = setTimeout(() => this.#begin(), jitteredBackoffDelay(this.#retries, 500, 8000))
    this.outlet.onWatchError(error)
  }

  #stop(error: TerminalWatchError): void {
    this.suspend()
    this.#stoppedWith = error
    this.outlet.send({ type: 'terminal-unwatch', id: this.id })
    this.outlet.onWatchError(error)
  }
}
