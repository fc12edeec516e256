import type { Readable, Writable } from 'node:stream'
import { parseJSONRPCMessage, type JSONRPCMessage, type Transport } from '@modelcontextprotocol/client'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { parseJson } from '../../renderer/contracts/helpers/parseJson.ts'

export type McpFraming = 'line' | 'content-length'

const FRAME_LIMIT = 10_485_760
const HEADER = 'content-length:'
const HEADER_END = Buffer.from('\r\n\r\n')
const LINE_FEED = 0x0a

/**
 * Sends and receives messages over two streams. Reads both message formats that agents use, and answers in
 * the one that was last received.
 */
export class FramedStdioTransport implements Transport {
  onmessage?: Transport['onmessage']
  onerror?: (error: Error) => void
  onclose?: () => void
  framing: McpFraming = 'line'
  readonly #input: Readable
  readonly #output: Writable
  readonly #writeFraming: () => McpFraming
  readonly #isLenient: boolean
  #unread: Buffer[] = []
  #unreadLength = 0
  /** How many bytes must have been received for the current message to be complete. Undefined if unknown. */
  #awaitedLength: number | undefined
  #isStarted = false
  #isClosed = false

  /**
   * `isLenient` ignores invalid messages, except answers to requests, which become errors. Many MCP servers
   * print greetings or JSON logs to the same stream, and some answer notifications, which expect no answer.
   */
  constructor(input: Readable, output: Writable, writeFraming?: () => McpFraming, isLenient = false) {
    this.#input = input
    this.#output = output
    this.#writeFraming = writeFraming ?? (() => this.framing)
    this.#isLenient = isLenient
  }

  async start(): Promise<void> {
    if (this.#isStarted) throw new Error('MCP stdio transport already started')
    this.#isStarted = true
    this.#input.on('data', this.#receive).on('end', this.#end).on('error', this.#fail)
    this.#output.on('error', this.#fail)
  }

  send(message: JSONRPCMessage): Promise<void> {
    if (this.#isClosed) return Promise.reject(new Error('MCP stdio transport closed'))
    const text = JSON.stringify(message)
    const frame =
      this.#writeFraming() === 'content-length'
        ? `Content-Length: ${Buffer.byteLength(text)}\r\n\r\n${text}`
        : `${text}\n`
    return new Promise((resolve, reject) => {
      this.#output.write(frame, (error) => (error ? reject(error) : resolve()))
    })
  }

  async close(): Promise<void> {
    if (this.#isClosed) return
    this.#isClosed = true
    this.#unread = []
    this.#input.off('data', this.#receive).pause()
    this.onclose?.()
  }

  readonly #end = () => void this.close()

  readonly #fail = (error: unknown) => {
    if (this.#isClosed) return
    this.onerror?.(error instanceof Error ? error : new Error('Invalid MCP stdio frame'))
    void this.close()
  }

  readonly #receive = (bytes: Buffer) => {
    this.#unread.push(bytes)
    this.#unreadLength += bytes.length
    // A long message arrives in hundreds of chunks. Only join them once it is complete, because joining them
    // for each new chunk would copy everything again.
    const isIncomplete =
      this.#awaitedLength === undefined
        ? !bytes.includes(LINE_FEED) && this.#unreadLength <= FRAME_LIMIT
        : this.#unreadLength < this.#awaitedLength
    if (isIncomplete) return
    try {
      this.#read(Buffer.concat(this.#unread))
    } catch (error) {
      this.#fail(error)
    }
  }

  #read(unread: Buffer): void {
    let rest = unread
    this.#awaitedLength = undefined
    while (rest.length > 0 && !this.#isClosed) {
      const frame = findFrame(rest)
      if (!frame || frame.end > rest.length) {
        this.#awaitedLength = frame?.end
        break
      }
      const text = rest.toString('utf8', frame.start, frame.end)
      rest = rest.subarray(frame.end)
      if (frame.framing === 'line' && !text.trim()) continue
      const isSkippable = this.#isLenient && frame.framing === 'line'
      const message: unknown = isSkippable ? parseJson(text) : JSON.parse(text)
      if (isSkippable && !(isRecord(message) && 'jsonrpc' in message)) continue
      this.framing = frame.framing
      if (!this.#isLenient) parseJSONRPCMessage(message)
      const heard = this.#isLenient ? usable(message) : message
      if (heard) this.onmessage?.(heard as JSONRPCMessage)
    }
    if (this.#awaitedLength === undefined && rest.length > FRAME_LIMIT) throw tooLarge()
    this.#unread = [rest]
    this.#unreadLength = rest.length
  }
}

/** Replaces an invalid answer by an error, so that the caller doesn't wait until its time limit. */
function usable(message: unknown): unknown {
  try {
    parseJSONRPCMessage(message)
    return message
  } catch {
    const { id, method } = isRecord(message) ? message : {}
    if (method !== undefined || (typeof id !== 'string' && typeof id !== 'number')) return undefined
    return {
      jsonrpc: '2.0',
      id,
      error: { code: -32603, message: 'The server sent an invalid MCP response.' },
    }
  }
}

/**
 * Returns where the first message begins and ends, which may be beyond the received data. Undefined if that
 * isn't known yet.
 */
function findFrame(unread: Buffer): { framing: McpFraming; start: number; end: number } | undefined {
  const beginning = unread.toString('latin1', 0, HEADER.length).toLowerCase()
  if (beginning !== HEADER) {
    if (HEADER.startsWith(beginning)) return undefined
    const end = unread.indexOf(LINE_FEED)
    if (end > FRAME_LIMIT) throw tooLarge()
    return end < 0 ? undefined : { framing: 'line', start: 0, end: end + 1 }
  }
  const headerEnd = unread.indexOf(HEADER_END)
  if (headerEnd < 0) return undefined
  const header = unread.toString('latin1', 0, headerEnd)
  const length = Number(/^content-length:\s*(\d+)\s*$/im.exec(header)?.[1] ?? NaN)
  if (!(length <= FRAME_LIMIT)) throw new Error('Invalid MCP Content-Length')
  const start = headerEnd + HEADER_END.length
  return { framing: 'content-length', start, end: start + length }
}

const tooLarge = () => new Error('MCP stdio frame too large')
