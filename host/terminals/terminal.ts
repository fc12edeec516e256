import { closeSync, constants as fileConstants, openSync, writeSync } from 'node:fs'
import { constants } from 'node:os'
import type { Readable } from 'node:stream'
import { spawn, type IPty } from '@lydell/node-pty'
import { TerminalColumnHistory } from '../../renderer/contracts/wire/columnHistory.ts'
import { BELOW_ALL, HOST_NOTE_START } from '../../renderer/contracts/wire/names.ts'
import type { TerminalSize, TerminalSnapshot } from '../../renderer/contracts/wire/terminalWatch.ts'
import { keepFromPrograms } from '../inheritedFiles.ts'
import { noteRunning } from '../runningPrograms.ts'
import { OutputTail } from './outputTail.ts'

export type TerminalCommand = {
  file: string
  args: string[]
  cwd: string
  env: Record<string, string>
  size: TerminalSize
}

/** As much as clients keep themselves. */
const KEPT_OUTPUT = 200_000
const KILL_AFTER_MS = 5_000
/** Programs ask so whether somebody wants to hear what they are doing, and hear it back if that is so. */
const ASKS_TO_REPORT = '\x1b]7501;?'

let lastGeneration = Date.now()

/** One program in a pseudo-terminal, with the newest part of its output. */
export class Terminal {
  /** Tells the output of this process from that of an earlier one under the same id, also after a restart. */
  readonly generation = (lastGeneration += 1)
  readonly output = new OutputTail(KEPT_OUTPUT)
  /** What is to stand under the output of a program that has ended by itself. */
  epilogue: (() => string) | undefined
  readonly #columns = new TerminalColumnHistory()
  readonly #pty: IPty
  readonly #input: Input
  readonly #listeners: { output(): void; exit(exitCode: number): void }
  #size: TerminalSize
  #exited = false
  #isClosing = false

  constructor(command: TerminalCommand, listeners: { output(): void; exit(exitCode: number): void }) {
    const { file, args, cwd, env } = command
    const size = possibleSize(command.size)
    this.#listeners = listeners
    this.#size = size
    this.#pty = spawn(file, args, { name: 'xterm-256color', cwd, env, cols: size.cols, rows: size.rows })
    this.#input = inputOf(this.#pty)
    const forget = noteRunning(file)
    const release = holdOpen(this.#pty)
    const free = keepToHost(this.#pty)
    readToTheEnd(this.#pty)
    this.#pty.onData((text) => this.#append(text))
    this.#pty.onExit(({ exitCode, signal = 0 }) => {
      release()
      free()
      endReader(this.#pty)
      forget()
      // The code of a program that was killed is 0, as if all had gone well.
      const killedBy = this.#isClosing ? 0 : signal
      // Who pressed Control+C knows.
      if (killedBy && killedBy !== constants.signals.SIGINT) this.#append(lastWords(killedBy))
      if (!this.#isClosing) this.#append(this.epilogue?.() ?? '')
      this.#exited = true
      listeners.exit(killedBy ? KILLED + killedBy : exitCode)
    })
  }

  get pid(): number {
    return this.#pty.pid
  }

  get hasExited(): boolean {
    return this.#exited
  }

  get size(): TerminalSize {
    return this.#size
  }

  write(data: string): void {
    if (!this.#exited) this.#input.write(data)
  }

  /** Whether the program has yet to take some of what was written. */
  get hasWaitingInput(): boolean {
    return !this.#exited && this.#input.isWaiting()
  }

  resize(size: TerminalSize): void {
    if (this.#exited) return
    this.#size = possibleSize(size)
    try {
      this.#pty.resize(this.#size.cols, this.#size.rows)
    } catch {
      // The device closes a moment before the end of its program is told.
    }
  }

  /** Ends the program as closing a terminal window does, and by force when it stays. */
  close(): void {
    if (this.#exited) return
    this.#isClosing = true
    this.#kill('SIGHUP')
    setTimeout(() => this.#kill('SIGKILL'), KILL_AFTER_MS).unref()
  }

  snapshot(): TerminalSnapshot {
    const { fromCursor, data } = this.output.readWholeLines()
    const toCursor = this.output.end
    return {
      status: 'ready',
      generation: this.generation,
      fromCursor,
      toCursor,
      data,
      processState: this.#exited ? 'exited' : 'running',
      terminalSize: this.#size,
      columnChanges: this.#columns.snapshot(fromCursor, toCursor),
    }
  }

  #append(text: string): void {
    if (text === '') return
    const from = this.output.end
    this.output.append(text)
    this.#columns.record(from, this.output.end, this.#size.cols)
    const isAsked = this.output.read(from - ASKS_TO_REPORT.length + 1).includes(ASKS_TO_REPORT)
    if (isAsked) this.write(`${ASKS_TO_REPORT}\x07`)
    this.#listeners.output()
  }

  #kill(signal: 'SIGHUP' | 'SIGKILL'): void {
    if (this.#exited) return
    // Windows knows no signals and refuses them.
    this.#pty.kill(process.platform === 'win32' ? undefined : signal)
  }
}

/** Shells add the signal's number to this one. */
const KILLED = 128

/** Below all that the program has drawn, which stays to be read and looks as if it were still at work. */
function lastWords(signal: number): string {
  const name = Object.entries(constants.signals).find(([, number]) => number === signal)?.[0]
  const reason = name === 'SIGKILL' ? ' The computer may have run out of memory.' : ''
  return `${BELOW_ALL}${HOST_NOTE_START}This program was killed (${name ?? signal}).${reason}\r\n`
}

/** Terminals keep their size in 16 bits. */
function possibleSize({ cols, rows }: TerminalSize): TerminalSize {
  return { cols: Math.min(cols, 0xffff), rows: Math.min(rows, 0xffff) }
}

/**
 * Keeps the terminal's other end open until the exit is known. Without that, a program that prints a little and
 * ends at once takes its last output with it.
 */
function holdOpen(pty: IPty): () => void {
  const { ptsName } = pty as IPty & { ptsName?: string }
  if (process.platform === 'win32' || ptsName === undefined) return () => undefined
  try {
    const held = openSync(ptsName, fileConstants.O_RDWR | fileConstants.O_NOCTTY)
    return () => closeSync(held)
  } catch {
    // A terminal that may lose its last words is still better than none.
    return () => undefined
  }
}

/** An agent could type into the user's shell, and what outlives a killed host would keep that shell alive. */
function keepToHost(pty: IPty): () => void {
  const { fd } = pty as IPty & { fd?: number }
  return process.platform === 'win32' || fd === undefined ? () => undefined : keepFromPrograms(fd)
}

/** On Windows a thread reads the output, which the library ends only with a program that it has to kill. */
function endReader(pty: IPty): void {
  const { _agent: agent } = pty as IPty & { _agent?: { _conoutSocketWorker?: { dispose(): void } } }
  agent?._conoutSocketWorker?.dispose()
}

const TRY_INPUT_AGAIN_MS = 10

type Input = { write(data: string): void; isWaiting(): boolean }

/**
 * What a program doesn't read yet waits here. The library would wait inside its write, and with it the whole host: the
 * program's own output is then read no more either, so that it may never come to its input.
 */
function inputOf(pty: IPty): Input {
  const { fd, _socket: socket } = pty as IPty & { fd?: number; _socket?: Readable }
  if (process.platform === 'win32' || fd === undefined || socket === undefined)
    return { write: (data) => pty.write(data), isWaiting: () => false }
  let waiting: Buffer[] = []
  let isFull = false
  const send = () => {
    isFull = false
    try {
      // The number of a closed terminal may be that of another file by now.
      while (waiting[0] && !socket.destroyed) {
        const rest = waiting[0].subarray(writeSync(fd, waiting[0]))
        if (rest.length > 0) waiting[0] = rest
        else waiting.shift()
      }
      waiting = []
    } catch (error) {
      isFull = (error as NodeJS.ErrnoException).code === 'EAGAIN'
      if (isFull) setTimeout(send, TRY_INPUT_AGAIN_MS)
      else waiting = []
    }
  }
  return {
    write(data) {
      waiting.push(Buffer.from(data))
      if (!isFull) send()
    },
    isWaiting: () => waiting.length > 0,
  }
}

/** What other programs still print into the terminal must not keep it open for ever. */
const LAST_READS = 50

/**
 * The library closes the terminal a fixed time after the exit. On a busy machine that time can pass before the last
 * output is read, so the closing waits until nothing more arrives.
 */
function readToTheEnd(pty: IPty): void {
  const { _socket: socket } = pty as IPty & { _socket?: Readable }
  if (process.platform === 'win32' || socket === undefined) return
  const destroy = socket.destroy.bind(socket)
  socket.destroy = (error) => {
    if (error) return destroy(error)
    let hasRead = false
    let reads = 0
    socket.on('data', () => (hasRead = true))
    const closeWhenQuiet = () => {
      reads += 1
      if (!hasRead || reads > LAST_READS) return void destroy()
      hasRead = false
      setImmediate(closeWhenQuiet)
    }
    setImmediate(closeWhenQuiet)
    return socket
  }
}
