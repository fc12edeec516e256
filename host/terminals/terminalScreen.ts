import type { Terminal as Emulator } from '@xterm/xterm'
import type { Terminal } from './terminal.ts'

type Screen = {
  /** The text on the screen, with the lines that have scrolled off its top. */
  lines: string[]
  /** Whether the program reads input, and has asked for pastes to be marked as such. */
  takesPastes: boolean
}

/** Reads what a terminal shows. Its output alone doesn't say that: programs only print what changes. */
export class TerminalScreen {
  readonly #terminal: Pick<Terminal, 'output' | 'size' | 'snapshot'>
  #emulator: Promise<Emulator> | undefined
  #readTo = 0
  #shown: Screen | undefined

  constructor(terminal: Pick<Terminal, 'output' | 'size' | 'snapshot'>) {
    this.#terminal = terminal
  }

  async read(): Promise<Screen> {
    const { output, size } = this.#terminal
    if (this.#shown && this.#readTo === output.end) return this.#shown
    const isFirst = this.#emulator === undefined
    const emulator = await (this.#emulator ??= createEmulator())
    // The beginning of the output may no longer be kept. A snapshot then begins with the terminal's modes.
    const text = isFirst ? this.#terminal.snapshot().data : output.read(this.#readTo)
    this.#readTo = output.end
    emulator.resize(Math.max(2, size.cols), Math.max(1, size.rows))
    await new Promise<void>((resolve) => emulator.write(text, resolve))
    const { active } = emulator.buffer
    const lines = Array.from(
      { length: active.length },
      (_line, index) => active.getLine(index)?.translateToString(true) ?? '',
    )
    return (this.#shown = { lines, takesPastes: emulator.modes.bracketedPasteMode })
  }

  async close(): Promise<void> {
    ;(await this.#emulator)?.dispose()
  }
}

async function createEmulator(): Promise<Emulator> {
  const { Terminal: Emulator } = await import('@xterm/xterm')
  return new Emulator({ allowProposedApi: true })
}
