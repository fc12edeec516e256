import { lastOwnChange } from './git.ts'
import type { CheckoutChange } from './watchCheckout.ts'

type Question = {
  name: string
  /** What the answer depends on: all of the checkout, or only commits and branches. */
  about: 'files' | 'branches'
  /** How long it serves after it was read. Some folders tell a watch nothing, such as those of another machine. */
  lastsMs: number
}

type Answer = { value: Promise<unknown>; began: number; ended?: number }

/** What was read of a watched checkout, for everybody who asks the same before anything changes there. */
export class HeldAnswers {
  readonly #answers = new Map<string, Answer>()
  readonly #changedAt = { files: -Infinity, branches: -Infinity }
  /**
   * Whether the watch sees every change by now. Until then an answer serves only those who ask while it is being read:
   * once the watch is complete, somebody looks again in any case.
   */
  isWatched = false

  changed(what: CheckoutChange): void {
    this.#changedAt.files = performance.now()
    if (what !== 'files') this.#changedAt.branches = this.#changedAt.files
  }

  find<T>({ name, about, lastsMs }: Question): Promise<T> | undefined {
    const answer = this.#answers.get(name)
    if (!answer || answer.began <= Math.max(this.#changedAt[about], lastOwnChange())) return undefined
    const { value, ended } = answer
    const isFresh = ended === undefined || (this.isWatched && performance.now() - ended < lastsMs)
    return isFresh ? (value as Promise<T>) : undefined
  }

  read<T>(question: Question, read: () => Promise<T>): Promise<T> {
    return this.find<T>(question) ?? this.#begin(question.name, read)
  }

  #begin<T>(name: string, read: () => Promise<T>): Promise<T> {
    const began = performance.now()
    const value = read()
    const answer: Answer = { value, began }
    this.#answers.set(name, answer)
    value.then(
      () => (answer.ended = performance.now()),
      // Whoever asks next may be luckier.
      () => this.#answers.get(name) === answer && this.#answers.delete(name),
    )
    return value
  }
}
