/*
 * Starts an MCP server as a child process and exchanges messages with it through a
 * `FramedStdioTransport` on its pipes. `start` must have succeeded before `send` works, because
 * only then does the framed transport exist. Closing ends the whole process tree, not just the
 * child.
 */
import type { ChildProcess, spawn } from 'node:child_process'
import type { JSONRPCMessage, Transport } from '@modelcontextprotocol/client'
import crossSpawn from 'cross-spawn'
import { endProcessTree, type ProcessGuard, processTreeEnds, startProcessGuard } from './endProcessTree.ts'
import { FramedStdioTransport, type McpFraming } from './FramedStdioTransport.ts'

type Server = { command: string; args: string[]; cwd?: string | undefined }
type Options = {
  env: NodeJS.ProcessEnv
  /** Where the MCP server's error output goes. */
  stderr?: 'inherit' | 'ignore'
  writeFraming?: () => McpFraming
}

const KILL_AFTER_MS = 1000

/**
 * Runs a stdio server as a subprocess. The MCP library's own transport doesn't stop processes that the server
 * has started, and waits two seconds for servers that ignore the end of their input.
 */
export class McpSubprocessTransport implements Transport {
  onmessage?: Transport['onmessage']
  onerror?: (error: Error) => void
  onclose?: () => void
  readonly #server: Server
  readonly #options: Options
  #child: ChildProcess | undefined
  #framed: FramedStdioTransport | undefined
  /**
   * Set by the first `close`, so that repeated calls wait for the same shutdown.
   */
  #closing: Promise<void> | undefined
  #guard: ProcessGuard | undefined
  /**
   * The child's end and the framed transport's end both lead to `#tellClosed`. This makes sure
   * that `onclose` is only called once.
   */
  #isGone = false

  constructor(server: Server, options: Options) {
    this.#server = server
    this.#options = options
  }

  async start(): Promise<void> {
    const { command, args, cwd } = this.#server
    const { env, stderr = 'inherit', writeFraming } = this.#options
    // The guard must exist before the child, which receives the guard's environment variables.
    this.#guard = startProcessGuard()
    const child = (crossSpawn as unknown as typeof spawn)(command, args, {
      cwd,
      env: { ...env, ...this.#guard.env },
      stdio: ['pipe', 'pipe', stderr],
      windowsHide: true,
      detached: process.platform !== 'win32',
    })
    this.#child = child
    if (child.pid !== undefined) this.#guard.watch(child.pid)
    child.on('error', (error) => this.onerror?.(error)).once('close', this.#tellClosed)
    // A program that can't be started makes `start` reject, and is also reported through
    // `onerror`.
    await new Promise<void>((resolve, reject) => child.once('spawn', resolve).once('error', reject))
    if (!child.stdin || !child.stdout) throw new Error('MCP subprocess pipes unavailable')
    const framed = new FramedStdioTransport(child.stdout, child.stdin, writeFraming ?? (() => 'line'), true)
    framed.onmessage = (message, extra) => this.onmessage?.(message, extra)
    framed.onerror = (error) => this.onerror?.(error)
    framed.onclose = this.#tellClosed
    this.#framed = framed
    await framed.start()
  }

  send(message: JSONRPCMessage): Promise<void> {
    return this.#framed?.send(message) ?? Promise.reject(new Error('MCP subprocess not started'))
  }

  close(): Promise<void> {
    return (this.#closing ??= this.#end())
  }

  readonly #tellClosed = () => {
    if (this.#isGone) return
    this.#isGone = true
    this.onclose?.()
  }

  /**
   * Closing the framed transport first calls `onclose`, so listeners hear of it before the
   * processes have ended. The server then gets the end of its input and a request to stop. The
   * final SIGKILL is sent even if the child has already gone, for processes that it left behind.
   * Without a process id the child never started, and only the guard needs dismissing.
   */
  async #end(): Promise<void> {
    const child = this.#child
    await this.#framed?.close()
    if (child?.pid === undefined) return this.#guard?.dismiss()
    child.stdin?.end()
    endProcessTree(child.pid)
    await processTreeEnds(child, KILL_AFTER_MS)
    endProcessTree(child.pid, 'SIGKILL')
    this.#guard?.dismiss()
  }
}
