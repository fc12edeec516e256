import { setTimeout as wait } from 'node:timers/promises'
import { showsPaste } from './showsPaste.ts'
import type { Terminal } from './terminal.ts'
import { TerminalScreen } from './terminalScreen.ts'

type Program = Pick<Terminal, 'output' | 'size' | 'snapshot' | 'write' | 'hasWaitingInput' | 'hasExited'>

const LOOK_MS = 150
/**
 * How long the text has to be on the screen before Enter. A question may be about to replace the input field,
 * and Gemini takes an Enter in the first half second after a paste for a part of the text.
 */
const BEFORE_ENTER_MS = 700
/** If the text isn't on the screen after this time, the program is probably asking something. */
const ASKS_AFTER_MS = 3000
/** How long the output has to pause before a changed screen counts as complete. */
const SETTLED_MS = 500
/** Questions are at the end of the screen. The text above may stay when they are answered. */
const LINES_OF_QUESTION = 5

/**
 * Pastes a text into a program's input field, and presses Enter once the program shows the text. If the
 * program is asking something instead, Enter would answer that, for instance that the user trusts a folder.
 * Then calls `onQuestion`, and pastes the text again after the user has answered. Returns early if the
 * program ends.
 */
export async function enterText(program: Program, text: string, onQuestion: () => void): Promise<void> {
  const screen = new TerminalScreen(program)
  try {
    while (!program.hasExited) {
      const before = await screen.read()
      paste(program, text)
      while (program.hasWaitingInput) await pause(LOOK_MS)
      if (await waitForText(program, screen, before.lines, text, onQuestion)) return program.write('\r')
    }
  } finally {
    await screen.close()
  }
}

export const paste = (program: Pick<Terminal, 'write'>, text: string): void =>
  program.write(`\x1b[200~${text}\x1b[201~`)

/**
 * Returns true once the program shows the text. Returns false if it has shown a question instead, which the
 * user has answered by now, or if it has ended.
 */
async function waitForText(
  program: Program,
  screen: TerminalScreen,
  before: readonly string[],
  text: string,
  onQuestion: () => void,
): Promise<boolean> {
  let question: { lines: string[]; takesPastes: boolean } | undefined
  let [shownMs, quietMs, readTo] = [0, 0, -1]
  for (let waited = LOOK_MS; ; waited += LOOK_MS) {
    await pause(LOOK_MS)
    if (program.hasExited) return false
    quietMs = program.output.end === readTo ? quietMs + LOOK_MS : 0
    readTo = program.output.end
    const { lines, takesPastes } = await screen.read()
    shownMs = showsPaste(before, lines, text) ? shownMs + LOOK_MS : 0
    if (shownMs > BEFORE_ENTER_MS) return true
    if (shownMs > 0 || waited < ASKS_AFTER_MS) continue
    if (!question) {
      question = { lines: endOf(lines), takesPastes }
      if (question.lines.length > 0) onQuestion()
    }
    // Some programs restart after an answer, and take no pastes meanwhile.
    const isReady = quietMs >= SETTLED_MS && (takesPastes || !question.takesPastes)
    // If the user only moves the selection or types something, all lines of the question stay at the end.
    const end = endOf(lines, LINES_OF_QUESTION + 2)
    const isGone = (line: string) => !end.some((other) => other.startsWith(line))
    // A program that is still starting may have shown nothing yet.
    const isOver = question.lines.length > 0 ? question.lines.some(isGone) : end.length > 0
    if (isReady && isOver) return false
  }
}

/** Returns the letters of the last lines that have any. */
const endOf = (lines: readonly string[], count = LINES_OF_QUESTION) =>
  lines
    .map((line) => line.replace(/[^\p{L}\p{N}]+/gu, ''))
    .filter(Boolean)
    .slice(-count)

const pause = (ms: number) => wait(ms, undefined, { ref: false })
