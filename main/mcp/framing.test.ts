/*
 * Feeds bytes to the stdio transport and checks which messages and errors come out. Most tests use
 * in-memory streams from `open`, while one starts a real subprocess. They cover messages that end
 * with a line break and messages behind a Content-Length header, as well as size limits and output
 * that isn't an answer.
 */
import { PassThrough } from 'node:stream'
import type { JSONRPCMessage } from '@modelcontextprotocol/client'
import { expect, it } from 'vitest'
import { FramedStdioTransport } from './FramedStdioTransport.ts'
import { McpSubprocessTransport } from './McpSubprocessTransport.ts'

/**
 * The default text has 5 characters but 7 bytes in UTF-8. This exposes code that counts characters
 * instead of bytes, or that decodes a chunk ending inside a character.
 */
const message = (id: number, text = 'Grüße') => ({
  jsonrpc: '2.0',
  id,
  method: 'tools/call',
  params: { text },
})
const line = (value: unknown) => `${JSON.stringify(value)}\n`
/**
 * `more` takes further header lines, each with its own `\r\n`. The `\r\n` after it forms the blank
 * line that ends the headers.
 */
function withLength(value: unknown, more = ''): string {
  const text = JSON.stringify(value)
  return `Content-Length: ${Buffer.byteLength(text)}\r\n${more}\r\n${text}`
}

async function open() {
  const input = new PassThrough()
  const output = new PassThrough()
  const transport = new FramedStdioTransport(input, output)
  const heard: JSONRPCMessage[] = []
  const errors: string[] = []
  transport.onmessage = (received) => heard.push(received)
  transport.onerror = ({ message: text }) => errors.push(text)
  await transport.start()
  // Streams deliver data asynchronously, so give them a turn of the event loop before checking.
  const settled = () => new Promise((resolve) => setImmediate(resolve))
  return { input, output, transport, heard, errors, settled }
}

it('reads messages in both framings, wherever the data is split', async () => {
  const sent = [message(1), message(2), message(3), message(4)]
  // Switches the framing in both directions. The extra `\r\n` before the last message is a blank
  // line that must be skipped without an error.
  const bytes = Buffer.from(
    line(sent[0]) + withLength(sent[1]) + withLength(sent[2], 'X-More: 1\r\n') + `\r\n${line(sent[3])}`,
  )
  // Tries every split into two non-empty parts, each with a new transport, so no state carries
  // over.
  for (let cut = 1; cut < bytes.length; cut += 1) {
    const { input, heard, errors, settled } = await open()
    input.write(bytes.subarray(0, cut))
    await settled()
    input.write(bytes.subarray(cut))
    await settled()
    // Including `cut` makes a failure show the position of the split.
    expect({ cut, heard, errors }).toEqual({ cut, heard: sent, errors: [] })
  }
})

it('answers in the framing of the last message that it received', async () => {
  const { input, output, transport, settled } = await open()
  const answer = message(9) as JSONRPCMessage
  input.write(withLength(message(1)))
  await settled()
  await transport.send(answer)
  input.write(line(message(2)))
  await settled()
  await transport.send(answer)
  expect(String(output.read())).toBe(withLength(answer) + line(answer))
})

// Both size cases use 10_485_761, one more than 10 × 1024 × 1024. The pattern `/./` accepts any
// error text that isn't empty.
it.each([
  ['a declared length above the limit', 'Content-Length: 10485761\r\n\r\n', 'Invalid MCP Content-Length'],
  ['an invalid length', 'Content-Length: many\r\n\r\n{}', 'Invalid MCP Content-Length'],
  ['a line that never ends', 'x'.repeat(10_485_761), 'MCP stdio frame too large'],
  ['invalid JSON', 'hello\n', /JSON/],
  ['JSON that is not a message', '{"hello":1}\n', /./],
])('reports an error and closes the connection after %s', async (_name, text, error) => {
  const { input, transport, errors, settled } = await open()
  input.write(text)
  await settled()
  expect(errors).toEqual([expect.stringMatching(error)])
  await expect(transport.send(message(1) as JSONRPCMessage)).rejects.toThrow('MCP stdio transport closed')
})

it('reads a message of almost the maximum size in small pieces', async () => {
  const { input, heard, settled } = await open()
  const bytes = Buffer.from(line(message(1, 'x'.repeat(10_000_000))))
  // Makes 153 pieces. Copying all earlier data again for each piece would add up to hundreds of
  // megabytes.
  for (let start = 0; start < bytes.length; start += 65_536)
    input.write(bytes.subarray(start, start + 65_536))
  await settled()
  expect(heard).toHaveLength(1)
})

it('ignores other output that a server writes beside its answers', async () => {
  const besides = [
    '[env] 3 values',
    '{"level":30,"msg":"asked"}',
    // Some MCP servers answer notifications that they don't know, although notifications expect no answer.
    '{"jsonrpc":"2.0","id":null,"error":{"code":-32601,"message":"Method not found"}}',
  ]
  // The server echoes the request behind the other output in a single write, so the expected
  // answer equals the request.
  const server = `console.log('Welcome!'); process.stdin.once('data', (asked) => process.stdout.write(${JSON.stringify(`${besides.join('\n')}\n`)} + asked))`
  const transport = new McpSubprocessTransport(
    { command: process.execPath, args: ['-e', server] },
    { env: process.env },
  )
  // Resolves with the first message only. If one of the other lines were passed on, it would
  // arrive first and fail the comparison.
  const answered = new Promise((resolve) => (transport.onmessage = resolve))
  await transport.start()
  await transport.send(message(1) as JSONRPCMessage)
  expect(await answered).toEqual(message(1))
  await transport.close()
})

it('reports an invalid response to the client that made the request, and continues', async () => {
  const input = new PassThrough()
  const transport = new FramedStdioTransport(input, new PassThrough(), undefined, true)
  const heard: JSONRPCMessage[] = []
  transport.onmessage = (received) => heard.push(received)
  await transport.start()
  // A null result is invalid, but its id is readable, so the error can go to request 1. The second
  // message shows that reading goes on.
  input.write(line({ jsonrpc: '2.0', id: 1, result: null }) + line(message(2)))
  await new Promise((resolve) => setImmediate(resolve))
  expect(heard).toEqual([expect.objectContaining({ id: 1, error: expect.anything() }), message(2)])
})
