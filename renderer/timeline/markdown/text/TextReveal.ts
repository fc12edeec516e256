import { clamp } from '../../../frame/util/clamp.ts'

const START_RATE = 60
const MAX_RATE = 2500
/**
 * How long it may take to show the text that has already arrived, in seconds. If it took longer than the
 * pause before the next words arrive, the shown text would always lag behind.
 */
const CATCH_UP_SECONDS = { min: 0.08, max: 0.24 }
/**
 * How quickly the animation's speed adapts, as a share of the time for catching up. With a smaller value, the
 * text appears less smoothly. With a larger one, it catches up too late.
 */
const SHARE_OF_CATCH_UP = 0.45
/**
 * How long the animation runs on after all text is shown. The speed drops slowly in this time, so that the
 * next words don't start from a standstill.
 */
const COAST_MS = 200

/**
 * Shows a text at an even pace although it arrives in bursts. Lengths are in UTF-16 units, rates in units per
 * second, and times in milliseconds.
 */
export class TextReveal {
  shownLength: number
  #targetLength: number
  #position: number
  #speed = 0
  #rate = START_RATE
  /** The average time between two arriving pieces of the text, in seconds. */
  #pause = CATCH_UP_SECONDS.max
  #grewAt?: number
  #frameAt?: number
  #caughtUpAt?: number
  #nextCommitAt?: number

  constructor(length: number) {
    this.shownLength = this.#targetLength = this.#position = length
  }

  grow(length: number, now: number): void {
    if (length <= this.#targetLength) return
    const seconds = (now - (this.#grewAt ?? now)) / 1000
    if (seconds > 0.005 && seconds < 2) {
      this.#rate = clamp(0.65 * this.#rate + (0.35 * (length - this.#targetLength)) / seconds, {
        min: 25,
        max: MAX_RATE,
      })
    }
    if (seconds > 0.005) this.#pause = 0.65 * this.#pause + 0.35 * Math.min(seconds, CATCH_UP_SECONDS.max)
    this.#grewAt = now
    this.#targetLength = length
  }

  /** Advances by one frame. Returns whether another one is needed. */
  step(now: number, minIntervalMs: number): boolean {
    const seconds = this.#frameAt === undefined ? 0.016 : Math.min((now - this.#frameAt) / 1000, 0.05)
    this.#frameAt = now
    const backlog = this.#targetLength - this.#position
    // Aim for a speed that shows the arriving text and also clears the backlog. Otherwise, the shown text
    // would always lag behind. Catching up has no speed limit, because whatever is still hidden when the
    // answer ends must be rendered in a single frame.
    const catchUp = Math.max(this.#pause, CATCH_UP_SECONDS.min)
    const goal = backlog > 0 ? this.#rate + backlog / catchUp : 0
    this.#speed += (goal - this.#speed) * Math.min(seconds / (catchUp * SHARE_OF_CATCH_UP), 1)
    const advance = this.#speed * seconds
    this.#position = backlog - advance < 0.25 ? this.#targetLength : this.#position + advance
    this.#caughtUpAt = backlog > 0 ? undefined : (this.#caughtUpAt ?? now)
    this.#commit(now, minIntervalMs)

    if (now - (this.#caughtUpAt ?? now) < COAST_MS || this.shownLength < this.#targetLength) return true
    this.#frameAt = this.#caughtUpAt = undefined
    return false
  }

  #commit(now: number, minIntervalMs: number): void {
    const length = Math.floor(this.#position)
    const dueAt = this.#nextCommitAt ?? now
    // Accept frames that arrive slightly early, as they often do. Otherwise, every other one would be
    // skipped.
    const overdue = now + 0.5 - dueAt
    if (length === this.shownLength || overdue < 0) return
    this.shownLength = length
    this.#nextCommitAt =
      minIntervalMs > 0 ? dueAt + (Math.floor(overdue / minIntervalMs) + 1) * minIntervalMs : undefined
  }
}
