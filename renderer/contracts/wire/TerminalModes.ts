/** Far more than programs have settings for. An output from which older text is gone has at most so much in front. */
export const MAX_MODES_LENGTH = 1000
/** A sequence may arrive in two pieces, and none of these is longer. */
const MAX_CARRY = 40

const SEQUENCE = /\x1b(?:c|([=>])|\[(?:(\?)?([\d;]+)([hl])|>4;?\d*m|([<=>])([\d;]*)u|!p))/g
const UNFINISHED = /\x1b(?:\[[<=>?!]?[\d;]*)?$/

/**
 * What a program has set in its terminal: how pastes and cursor keys arrive, the mouse, the alternate screen. Whoever drops old
 * output must keep this, or a paste into a program that runs for long is typed line by line.
 */
export class TerminalModes {
  #modes = new Map<string, string>()
  /** Programs put their wishes for keys on top of those of others, and take them off again. */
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

  /** Sets them again, in the order in which they were set. */
  toString(): string {
    return [...this.#modes.values(), ...this.#keyboards].join('').slice(0, MAX_MODES_LENGTH)
  }

  #set(name: string, sequence: string): void {
    this.#modes.delete(name)
    this.#modes.set(name, sequence)
  }

  /** What is set in place is what lies on top. Some shells set it at every prompt, and take nothing off. */
  #changeKeyboard(sequence: string): void {
    const isWhole = !/;[23]u$/.test(sequence)
    while (isWhole && this.#keyboards.at(-1)?.startsWith('\x1b[=')) this.#keyboards.pop()
    this.#keyboards.push(sequence)
  }

  /** With the last one the widget forgets all. */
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
 * The newest part of an output, of at most `limit` characters. In place of older text it begins with the modes that this text
 * has set, so that positions in the output stay what they are.
 */
export function newestOutput(text: string, limit: number, before: TerminalModes | undefined): string {
  if (!before && text.length <= limit) return text
  const cut = Math.max(0, text.length + MAX_MODES_LENGTH - limit)
  const modes = (before?.copy() ?? new TerminalModes()).read(text.slice(0, cut))
  // One endless line must not be thrown away for its start.
  const lineStart = cut === 0 ? 0 : text.slice(cut, cut + limit / 10).indexOf('\n') + 1
  const start = cut + lineStart
  return `${modes.read(text.slice(cut, start))}${text.slice(start)}`
}
