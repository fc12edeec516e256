import { parseTerminalControlChunk } from '../../contracts/wire/terminalControlSequences.ts'
import { cleanTerminalText } from '../../state/conversation/projection/cleanTerminalText.ts'

const AFTER_PROMPT_MS = 250
/**
 * How long to wait if the shell hasn't shown a prompt yet. Some shells first ask the terminal a question,
 * such as for its cursor position. They get no reply if no terminal is open.
 */
const AFTER_SILENCE_MS = 12_000
const TAIL_LENGTH = 2048
const UNFINISHED_SEQUENCE = /\x1b(?:\[[0-?]*[ -/]*|\][^\x07\x1b]*\x1b?)?$/

/**
 * Detects when a new shell accepts input. This is immediate if the shell prints a prompt mark; otherwise, the
 * caller must wait for a pause of `delayMs`.
 */
export class ShellPromptReadyDetector {
  delayMs = AFTER_PROMPT_MS
  #carry = ''
  #tail = ''

  push(chunk: string): 'ready' | 'pending' {
    this.#tail = (this.#tail + chunk).slice(-TAIL_LENGTH)
    const { carry, marks } = parseTerminalControlChunk(this.#carry, chunk)
    this.#carry = carry
    if (marks.some(({ kind }) => kind === 'prompt-end')) return 'ready'
    const tail = this.#tail.replace(UNFINISHED_SEQUENCE, '')
    const lastQuery = Math.max(0, tail.lastIndexOf('\x1b[0c'), tail.lastIndexOf('\x1b[6n'))
    // Shells draw their prompts with carriage returns. Remove these, or the prompt would count as erased.
    const visible = cleanTerminalText(tail.slice(lastQuery).replaceAll('\r', ''))
    this.delayMs = visible.trim() === '' ? AFTER_SILENCE_MS : AFTER_PROMPT_MS
    return 'pending'
  }

  reset(): void {
    this.#carry = this.#tail = ''
    this.delayMs = AFTER_PROMPT_MS
  }
}
