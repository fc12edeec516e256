/**
 * Maximum length of the sequences that restore a terminal's modes. They are put in front of output whose
 * older part was dropped. Real programs need far less.
 */
export const MAX_MODES_LENGTH = 1000
/**
 * How much text to keep from the end of a chunk, because an escape sequence may be split between two chunks.
 * None of the supported sequences is longer.
 */
const MAX_CARRY = 40

const SEQUENCE = /\x1b(?:c|([=>])|\[(?:(\?)?([\d;]+)([hl])|>4;?\d*m|([<=>])([\d;]*)u|!p))/g
const UNFINISHED = /\x1b(?:\[[<=>?!]?[\d;]*)?$/

/**
 * Tracks the modes that a program has set in its terminal, such as bracketed paste, cursor keys, the mouse
 * and the alternate screen. When old output is dropped, these modes must be kept. Otherwise, a paste into a
 * program that is still running would be typed line by line.
 */
export class TerminalModes {
  #modes = new Map<string, string>()
  /**
   * The escape sequences with which programs have changed the keyboard settings, the latest one last. When a
   * program undoes its change, the previous settings apply again.
   */
  #keyboards: string[] = []
  #carry = ''

  read(output: string): this {
    const text = this.#carry + output
    this.#carry = UNFINISHED.exec(text.slice(-MAX_CARRY))?.[0] ?? ''
    for (const [whole, keypad, isPrivate = '', numbers, state, keyboard, flags] of text.matchAll(SEQUENCE)) {
      if (keypad) this.#set('keypad', whole)
      else if (numbers)
        for (const number of numbers.split(';'))
          this.#set(`${isPrivate}${number}`, `\x1b[${isPrivate}${number}${state}`)
      else if (keyboard === '<') this.#takeOffKeyboards(Number(flags) || 1)
      else if (keyboard === '=') this.#changeKeyboard(whole)
      else if (keyboard) this.#keyboards.push(whole)
      else if (whole.endsWith('m')) this.#set('other keys', whole)
      else this.#reset()
    }
    return this
  }

  copy(): TerminalModes {
    const copy = new TerminalModes()
    copy.#modes = new Map(this.#modes)
    copy.#keyboards = [...this.#keyboards]
    copy.#carry = this.#carry
    return copy
  }

  /** Returns the sequences that restore the modes, in the order in which they were set. */
  toString(): string {
    return [...this.#modes.values(), ...this.#keyboards].join('').slice(0, MAX_MODES_LENGTH)
  }

  #set(name: string, sequence: string): void {
    this.#modes.delete(name)
    this.#modes.set(name, sequence)
  }

  /**
   * Changes the keyboard settings on top of the stack. Some shells do this at every prompt and never undo it.
   * So if the sequence sets all flags, it replaces earlier changes instead of being added to them.
   */
  #changeKeyboard(sequence: string): void {
    const isWhole = !/;[23]u$/.test(sequence)
    while (isWhole && this.#keyboards.at(-1)?.startsWith('\x1b[=')) this.#keyboards.pop()
    this.#keyboards.push(sequence)
  }

  /**
   * Removes the latest `count` keyboard settings that programs in the terminal have added. If none of these
   * is left, clears all keyboard settings, because the terminal widget does that, too.
   */
  #takeOffKeyboards(count: number): void {
    const tops = this.#keyboards.flatMap((each, index) => (each.startsWith('\x1b[>') ? index : []))
    this.#keyboards = count < tops.length ? this.#keyboards.slice(0, tops.at(-count)) : []
  }

  #reset(): void {
    this.#modes.clear()
    this.#keyboards = []
  }
}

/**
 * Returns the newest part of a terminal's output, with at most `limit` characters. The removed text may have
 * set terminal modes, so the result starts with the control sequences that set them again. The end of the
 * output isn't changed, so positions counted from there stay correct.
 */
export function newestOutput(text: string, limit: number, before: TerminalModes | undefined): string {
  if (!before && text.length <= limit) return text
  const cut = Math.max(0, text.length + MAX_MODES_LENGTH - limit)
  const modes = (before?.copy() ?? new TerminalModes()).read(text.slice(0, cut))
  // Cut the text at the beginning of a line if there is one nearby. Otherwise cut within a very long line
  // instead of dropping it.
  const lineStart = cut === 0 ? 0 : text.slice(cut, cut + limit / 10).indexOf('\n') + 1
  const start = cut + lineStart
  return `${modes.read(text.slice(cut, start))}${text.slice(start)}`
}
