/**
 * A marker consists of a prefix, an exit code and an end sequence. This is the maximum length of its
 * incomplete rest after the prefix: a sign, ten digits and the first half of the end sequence.
 */
const LONGEST_ENDING = 12

/**
 * Finds the exit code that a wrapped command prints at its end, even if the output is split into several
 * chunks.
 */
export class ShellCompletionMarkerMatcher {
  readonly #pattern: RegExp
  readonly #carryLimit: number
  #carry = ''

  constructor(prefix: string) {
    const literal = prefix.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
    this.#pattern = new RegExp(`${literal}(-?\\d{1,10})(?:\\x07|\\x1b\\\\)`)
    this.#carryLimit = prefix.length + LONGEST_ENDING
  }

  push(chunk: string): number | null {
    const text = this.#carry + chunk
    const match = this.#pattern.exec(text)
    this.#carry = match ? '' : text.slice(-this.#carryLimit)
    return match && Number(match[1])
  }

  replace(wholeText: string): number | null {
    this.reset()
    return this.push(wholeText)
  }

  reset(): void {
    this.#carry = ''
  }
}
