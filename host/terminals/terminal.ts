import { closeSync, constants as fileConstants, openSync, writeSync } from 'node:fs'
import { constants } from 'node:os'
import type { Readable } from 'node:stream'
import { spawn, type IPty } from '@lydell/node-pty'
import { TerminalColumnHistory } from '../../renderer/contracts/wire/columnHistory.ts'
import { BELOW_ALL, HOST_NOTE_START } from '../../renderer/contracts/wire/names.ts'
import type { TerminalSize, TerminalSnapshot } from '../../renderer/contracts/wire/terminalWatch.ts'
import { preventInheritance } from '../inheritedFiles.ts'
import { noteRunning } from '../runningPrograms.ts'
import { OutputTail } from './outputTail.ts'

export type TerminalCommand = {
  file: string
  args: string[]
  cwd: string
  env: Record<string, string>
  size: TerminalSize
}

/** The length of the output that is kept for each terminal. Clients keep as much. */
const KEPT_OUTPUT = 200_000
const KILL_AFTER_MS = 5_000
/** Programs send this to ask whether their status reports are wanted. Sending it back means yes. */
const ASKS_TO_REPORT = '\x1b]7501;?'

let lastGeneration = Date.now()

/** A program in a pseudo-terminal, with the newest part of its output. */
export class Terminal {
  /** Distinguishes this process from earlier ones with the same id, even after a restart of the host. */
  readonly generation = (lastGeneration += 1)
  readonly output = new OutputTail(KEPT_OUTPUT)
  /** Returns text to append to the output when the program ends by itself. */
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
      // node-pty reports exit code 0 for killed programs, so look at the signal as well.
      const killedBy = this.#isClosing ? 0 : signal
      // Print why the program has ended. After Ctrl+C, the user already knows.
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

  /**
   * Whether some input doesn't fit into the terminal yet, because the program hasn't read the earlier input.
   * Always false on Windows.
   */
  get hasWaitingInput(): boolean {
    return !this.#exited && this.#input.isWaiting()
  }

  resize(size: TerminalSize): void {
    if (this.#exited) return
    this.#size = possibleSize(size)
    try {
      this.#pty.resize(this.#size.cols, this.#size.rows)
    } catch {
      // Ignore the error: the terminal may already be closed shortly before the program's exit is reported.
    }
  }

  /** Ends the program as if its terminal window was closed, and kills it if it keeps running. */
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
    // node-pty rejects signals on Windows.
    this.#pty.kill(process.platform === 'win32' ? undefined : signal)
  }
}

/** Shells report a program that was killed by a signal with this exit code plus the signal's number. */
const KILLED = 128

/**
 * The message for a killed program. Printed below the program's last output, which stays readable and would
 * otherwise look as if the program was still running.
 */
function lastWords(signal: number): string {
  const name = Object.entries(constants.signals).find(([, number]) => number === signal)?.[0]
  const reason = name === 'SIGKILL' ? ' The computer may have run out of memory.' : ''
  return `${BELOW_ALL}${HOST_NOTE_START}This program was killed (${name ?? signal}).${reason}\r\n`
}

/** Limits the size, because terminals store columns and rows in 16 bits each. */
function possibleSize({ cols, rows }: TerminalSize): TerminalSize {
  return { cols: Math.min(cols, 0xffff), rows: Math.min(rows, 0xffff) }
}

/**
 * Keeps the program's end of the terminal open until the program's exit is reported. Otherwise, the output of
 * a program that exits right after printing is lost.
 */
function holdOpen(pty: IPty): () => void {
  const { ptsName } = pty as IPty & { ptsName?: string }
  if (process.platform === 'win32' || ptsName === undefined) return () => undefined
  try {
    const held = openSync(ptsName, fileConstants.O_RDWR | fileConstants.O_NOCTTY)
    return () => closeSync(held)
  } catch {
    // Ignore the error: the terminal also works without this, though the program's last output may be lost.
    return () => undefined
  }
}

/**
 * Keeps other programs from inheriting the terminal's file descriptor. Otherwise, an agent could type into
 * the user's shell, and processes that outlive a killed host would keep the shell running.
 */
function keepToHost(pty: IPty): () => void {
  const { fd } = pty as IPty & { fd?: number }
  return process.platform === 'win32' || fd === undefined ? () => undefined : preventInheritance(fd)
}

/**
 * Ends the worker thread in which node-pty reads the output on Windows. node-pty itself only does so for
 * programs that it kills.
 */
function endReader(pty: IPty): void {
  const { _agent: agent } = pty as IPty & { _agent?: { _conoutSocketWorker?: { dispose(): void } } }
  agent?._conoutSocketWorker?.dispose()
}

const TRY_INPUT_AGAIN_MS = 10

type Input = { write(data: string): void; isWaiting(): boolean }

/**
 * Buffers input until the program reads it. node-pty would block inside its write, and with it the whole
 * host. The program's output would then not be read either, so the program might never get to its input.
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
      // Stop writing once the terminal is closed, because its file descriptor may then belong to another
      // file.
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

/** Limits the reads after the exit, because background programs may keep printing. */
const LAST_READS = 50

/**
 * Delays closing the terminal until no more output arrives. node-pty closes it a fixed time after the exit,
 * which can be too early on a busy machine.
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
