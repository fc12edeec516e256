/** Enough for any text that somebody pastes, and less than one request to a host may hold. */
const MAX_BUFFERED_UNITS = 2_000_000

type Options = {
  write: (data: string) => Promise<unknown>
  /** False once the terminal's id leads to another host: keys must never go there. */
  isCurrent: () => boolean
  onError: () => void
  /** Nothing of the text was sent, and the next keys are. */
  onTooLong: () => void
}

/** Carries keys to the host in order, joining what is typed while a write is on its way. After a loss it sends no more. */
export class TerminalInputQueue {
  /** Settles when all that was typed has been sent. */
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

  /** False when the terminal takes no input any more. */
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

  /** The connection is in doubt. That is a failure only for keys that were on their way. */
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

/** A queue that leaves still sends what waits in it, and its successor waits for that. */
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

/** Types into a terminal that is on screen. False when there is none, or it has ended. */
export function enqueueTerminalInput(terminalId: string, text: string): boolean {
  const entry = registered.get(terminalId)
  return entry?.isShown === true && entry.queue.enqueue(text)
}
