/**
 * Maximum length of the input that waits to be sent. Enough for any pasted text, but less than the limit of a
 * request to the host.
 */
const MAX_BUFFERED_UNITS = 2_000_000

type Options = {
  write: (data: string) => Promise<unknown>
  /** Returns false if the terminal's id now belongs to another host, which must not receive the input. */
  isCurrent: () => boolean
  onError: () => void
  /** Called if a text is too long. None of it is sent, but later input is. */
  onTooLong: () => void
}

/**
 * Sends input to the host in order. Combines what the user types while a write is pending. Stops after a
 * failure, until it is reset.
 */
export class TerminalInputQueue {
  /** Resolves when all input has been sent. */
  pendingWrite: Promise<void> | undefined
  readonly #options: Options
  #phase: 'open' | 'failed' | 'disposed' = 'open'
  #pending = ''
  #bufferedUnits = 0
  #epoch = 0
  #isDraining = false

  constructor(options: Options) {
    this.#options = options
  }

  get isOpen(): boolean {
    return this.#phase === 'open'
  }

  /** Returns false if the program has ended. After a failure, returns true but drops the text. */
  enqueue(text: string): boolean {
    if (this.#phase === 'disposed' || text === '') return false
    if (this.#phase === 'failed') return true
    if (this.#bufferedUnits + text.length > MAX_BUFFERED_UNITS) {
      this.#options.onTooLong()
      return true
    }
    this.#pending += text
    this.#bufferedUnits += text.length
    if (!this.#isDraining) this.pendingWrite = this.#drain(this.pendingWrite)
    return true
  }

  /**
   * Call this when the connection may be lost. If the host hasn't confirmed all input by then, the program
   * may have missed a part of it, so the queue accepts no more input.
   */
  stop(): void {
    if (this.#bufferedUnits > 0) this.#fail()
  }

  reset(): void {
    this.#epoch += 1
    this.#phase = 'open'
    this.#pending = ''
    this.#bufferedUnits = 0
  }

  dispose(): void {
    this.#phase = 'disposed'
    this.#pending = ''
  }

  #fail(): void {
    if (this.#phase !== 'open') return
    this.#phase = 'failed'
    this.#pending = ''
    this.#options.onError()
  }

  async #drain(previous: Promise<void> | undefined): Promise<void> {
    this.#isDraining = true
    await previous
    while (this.#pending !== '') {
      const [data, epoch] = [this.#pending, this.#epoch]
      this.#pending = ''
      const isSent =
        this.#options.isCurrent() &&
        (await this.#options.write(data).then(
          () => true,
          () => false,
        ))
      if (epoch !== this.#epoch) continue
      this.#bufferedUnits -= data.length
      if (!isSent) this.#fail()
    }
    this.#isDraining = false
  }
}

const registered = new Map<string, { queue: TerminalInputQueue; isShown: boolean }>()

/**
 * Registers the input queue of a visible terminal. Returns a function that removes it. A removed queue still
 * sends its remaining input, and the terminal's next queue waits for that, so that the order is kept.
 */
export function registerTerminalInputQueue(terminalId: string, queue: TerminalInputQueue): () => void {
  const entry = { queue, isShown: true }
  queue.pendingWrite ??= registered.get(terminalId)?.queue.pendingWrite
  registered.set(terminalId, entry)
  return () => {
    entry.isShown = false
    void Promise.resolve(queue.pendingWrite).then(
      () => registered.get(terminalId) === entry && registered.delete(terminalId),
    )
  }
}

/** Types into a visible terminal. Returns false if there is none or it has ended. */
export function enqueueTerminalInput(terminalId: string, text: string): boolean {
  const entry = registered.get(terminalId)
  return entry?.isShown === true && entry.queue.enqueue(text)
}
