import { AgeLimit } from './ageLimit.ts'

/**
 * Tracks work that the page sent to a worker and then abandoned. The worker still has its data in memory and
 * has to answer eventually. If it doesn't, it is hung.
 */
export class PostedWorkLedger {
  readonly #owed = new Map<number, { bytes: number; since: number }>()
  readonly #watchdog: AgeLimit
  #bytes = 0

  constructor(watchdogMs: number, onHung: () => void) {
    const oldest = () => this.#owed.values().next().value?.since
    this.#watchdog = new AgeLimit(watchdogMs, oldest, onHung)
  }

  get bytes(): number {
    return this.#bytes
  }

  get count(): number {
    return this.#owed.size
  }

  reserve(id: number, bytes: number): void {
    if (this.#owed.has(id)) return
    this.#owed.set(id, { bytes, since: performance.now() })
    this.#bytes += bytes
    this.#watchdog.watch()
  }

  release(id: number): void {
    this.#bytes -= this.#owed.get(id)?.bytes ?? 0
    this.#owed.delete(id)
    this.#watchdog.watch()
  }

  /**
   * Forgets all abandoned work. Call after the worker was terminated, which frees everything that it held.
   */
  clear(): void {
    this.#owed.clear()
    this.#bytes = 0
    this.#watchdog.stop()
  }
}
