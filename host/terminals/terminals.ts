import type { TerminalSize } from '../../renderer/contracts/wire/terminalWatch.ts'
import { notFound } from '../http/hostError.ts'
import type { Place } from '../trust/trustedPlace.ts'
import { Terminal, type TerminalCommand } from './terminal.ts'

type TerminalListeners = {
  output(id: string, terminal: Terminal): void
  exit(id: string, terminal: Terminal, exitCode: number): void
}

/** A program that another module runs in a terminal, which windows can watch. */
export type TerminalRun = {
  id: string
  command: Omit<TerminalCommand, 'cwd'>
  place: Promise<Place>
  /** Whether the program should still start once its place is known. */
  isWanted(): boolean
  /** Called if the program can't start. */
  onRefused(error: Error): void
  /** `isWatched` returns whether any window shows the terminal. */
  onStarted(terminal: Terminal, isWatched: () => boolean): void
  onOutput(terminal: Terminal): void
  onExit(exitCode: number): void
}

/**
 * How long the output of an ended program is kept. The tabs of agents and of a project's own commands stay
 * open, and users may only read the next morning why an agent has ended.
 */
const KEPT_AFTER_EXIT_MS = 24 * 60 * 60_000

/** The host's terminals, keyed by the ids that clients chose. */
export class Terminals {
  readonly #terminals = new Map<string, Terminal>()
  readonly #listeners: TerminalListeners

  constructor(listeners: TerminalListeners) {
    this.#listeners = listeners
  }

  find(id: string): Terminal | undefined {
    return this.#terminals.get(id)
  }

  /** Starts a program. Replaces any terminal with the same id, without ending its program. */
  start(id: string, command: TerminalCommand, run?: Pick<TerminalRun, 'onOutput' | 'onExit'>): Terminal {
    const terminal: Terminal = new Terminal(command, {
      output: () => {
        this.#listeners.output(id, terminal)
        run?.onOutput(terminal)
      },
      exit: (exitCode) => {
        setTimeout(() => this.#forget(id, terminal), KEPT_AFTER_EXIT_MS).unref()
        // Ignore the exit of a process that has been replaced.
        if ((this.find(id) ?? terminal) === terminal) this.#listeners.exit(id, terminal, exitCode)
        run?.onExit(exitCode)
      },
    })
    this.#terminals.set(id, terminal)
    return terminal
  }

  write(id: string, data: string): void {
    this.#running(id).write(data)
  }

  /** Ignores unknown ids, since windows also report sizes for terminals that have just ended. */
  resize(id: string, size: TerminalSize): void {
    this.#terminals.get(id)?.resize(size)
  }

  close(id: string): void {
    const terminal = this.#terminals.get(id)
    if (!terminal) return
    terminal.close()
    this.#forget(id, terminal)
  }

  closeAll(): void {
    for (const id of this.#terminals.keys()) this.close(id)
  }

  #running(id: string): Terminal {
    const terminal = this.#terminals.get(id)
    if (terminal && !terminal.hasExited) return terminal
    throw notFound('This terminal has ended.')
  }

  /** Removes the terminal, unless its id belongs to a newer process. */
  #forget(id: string, terminal: Terminal): void {
    if (this.#terminals.get(id) === terminal) this.#terminals.delete(id)
  }
}
