import { lastOwnChange } from './git.ts'
import type { CheckoutChange } from './watchCheckout.ts'

export type Question = {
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
   * Whether the watch sees every change by now. Until then an answer serves only those who ask while it is being read.
   * A complete watch tells when the last change was that it may have missed, and what was read since then stays.
   */
  isWatched = false
  /** What changes in submodules is not seen. It is no business of the branches here. The first one may come at any time. */
  missesFiles = () => false

  changed(what: CheckoutChange, at = performance.now()): void {
    const kinds = what === 'files' ? (['files'] as const) : (['files', 'branches'] as const)
    for (const kind of kinds) this.#changedAt[kind] = Math.max(this.#changedAt[kind], at)
  }

  /** Whether there is an answer that may serve again once the watch is complete. */
  isPending(question: Question): boolean {
    const answer = this.#answers.get(question.name)
    return !this.isWatched && answer?.ended !== undefined && this.#isCurrent(answer, question)
  }

  find<T>({ name, about, lastsMs }: Question): Promise<T> | undefined {
    const answer = this.#answers.get(name)
    if (!answer || !this.#isCurrent(answer, { about })) return undefined
    const { value, ended } = answer
    const isSeen = this.isWatched && !(about === 'files' && this.missesFiles())
    const isFresh = ended === undefined || (isSeen && performance.now() - ended < lastsMs)
    return isFresh ? (value as Promise<T>) : undefined
  }

  read<T>(question: Question, read: () => Promise<T>): Promise<T> {
    return this.find<T>(question) ?? this.#begin(question.name, read)
  }

  #isCurrent({ began }: Answer, { about }: Pick<Question, 'about'>): boolean {
    return began > Math.max(this.#changedAt[about], lastOwnChange())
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
