import { lastOwnChange } from './git.ts'
import type { CheckoutChange } from './watchCheckout.ts'

export type Question = {
  name: string
  /** What the cached answer depends on: the whole checkout, or only commits and branches. */
  about: 'files' | 'branches'
  /**
   * How long an answer may be reused. Limited, because some folders, such as network
   * drives, don't report changes.
   */
  lastsMs: number
}

type Answer = { value: Promise<unknown>; began: number; ended?: number }

/** Caches what was read about a watched checkout, until something changes there. */
export class HeldAnswers {
  readonly #answers = new Map<string, Answer>()
  readonly #changedAt = { files: -Infinity, branches: -Infinity }
  /**
   * Whether the file watcher has started, and reports every change. Until then, an answer is only shared with
   * callers that request it while Git is still working on it.
   *
   * When the watcher has started, it reports the time of the last change that it may have missed. Answers
   * that were read after that time can then be reused.
   */
  isWatched = false
  /**
   * Whether some changes may go unnoticed, for example in submodules. Cached answers about files aren't
   * reused then, but those about branches are. This is a function, because the first submodule may be added
   * while the folder is watched.
   */
  missesFiles = () => false

  changed(what: CheckoutChange, at = performance.now()): void {
    const kinds = what === 'files' ? (['files'] as const) : (['files', 'branches'] as const)
    for (const kind of kinds) this.#changedAt[kind] = Math.max(this.#changedAt[kind], at)
  }

  /**
   * Whether there is a cached answer that can't be reused yet, because the file watcher is still starting.
   */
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
      // Don't cache failures, so that the next caller tries again.
      () => this.#answers.get(name) === answer && this.#answers.delete(name),
    )
    return value
  }
}
