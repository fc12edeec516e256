/*
 * Tests the preview's transport, relay socket, video stream and abortable opening without a
 * network. A fake socket is lent to the code under test, `receive` plays the host, and the credit
 * and input messages that come out are compared as exact strings. The fake dispatches events
 * synchronously, so many checks follow directly; `vi.waitFor` is used where a microtask or promise
 * comes in between.
 */
import { expect, it, vi } from 'vitest'
import type { DevicePreview } from '../../../contracts/records/hosts/device.ts'
import { DEVICE_PREVIEW_CREDIT_BYTES } from '../../../contracts/wire/devicePreview.ts'
import { RemoteHostClient } from '../../../runtime/client/remoteHostClient.ts'
import { createDevicePreviewTransport } from './createDevicePreviewTransport.ts'
import { openDevicePreviewRelaySocket } from './openDevicePreviewRelaySocket.ts'
import { openDevicePreviewStream } from './openDevicePreviewStream.ts'
import { openSocketAbortable } from './openPreviewSocket.ts'

/** A WebSocket whose messages come from the test. */
class TestSocket extends EventTarget {
  readonly OPEN = 1
  /**
   * Already open, so no `open` event is needed: the code under test sends its first credit
   * straight away.
   */
  readyState = 1
  binaryType = 'blob'
  sent: string[] = []
  send(message: string) {
    this.sent.push(message)
  }
  close() {
    // A nested call ends here: the stream's `close` listener closes the socket again, so
    // `readyState` has to change before the event is dispatched.
    if (!this.isOpen) return
    this.readyState = 3
    this.dispatchEvent(new Event('close'))
  }
  receive(data: unknown) {
    this.dispatchEvent(new MessageEvent('message', { data }))
  }
  get isOpen() {
    return this.readyState === this.OPEN
  }
}

const lend = (socket: TestSocket) => async () => socket as unknown as WebSocket
const bytes = (...values: number[]) => new Uint8Array(values).buffer
/**
 * Has the same key order as the real message, because the tests compare text.
 */
const credit = (size: number, packets = 1) =>
  `{"type":"device-preview-credit","version":1,"bytes":${size},"packets":${packets}}`
const firstCredit = credit(DEVICE_PREVIEW_CREDIT_BYTES, 64)
const never = new AbortController().signal

async function openStream() {
  const socket = new TestSocket()
  const response = await openDevicePreviewStream('ws://a/', never, lend(socket))
  return { socket, body: response.body!.getReader() }
}

/** Creates a record with `size` bytes, including its length field. */
function record(size: number, tag = 3) {
  const data = new Uint8Array(size)
  // The length is big-endian and counts the tag but not its own 4 bytes: `record(10)` holds the
  // length 6, a tag and 5 zero bytes. `record(5)` is the smallest valid one, with a tag alone.
  new DataView(data.buffer).setUint32(0, size - 4)
  data[4] = tag
  return data.buffer
}
const MIB = 1024 * 1024

// The first case splits both the length (0, 0, 0, 3) and the content (tag 1, then 7 and 8) across
// messages. The last two sit exactly on the limits, which the next table exceeds by one small
// message.
it.each<[string, ArrayBuffer[]]>([
  ['a record that arrives in pieces', [bytes(0, 0), bytes(0, 3, 1), bytes(7, 8)]],
  ['two records in one message', [bytes(0, 0, 0, 1, 4, 0, 0, 0, 2, 2, 9)]],
  ['64 unread messages', Array.from({ length: 64 }, () => record(5))],
  ['4 MiB unread', [record(2 * MIB), record(2 * MIB)]],
])('keeps a video stream open after %s', async (_what, messages) => {
  const { socket } = await openStream()
  for (const message of messages) socket.receive(message)
  expect(socket.isOpen).toBe(true)
})

// The bytes 0, 0x20, 0, 1 are a length of 2 MiB + 1. It is refused as soon as the length is
// complete, before any data arrives.
it.each<[string, ArrayBuffer[]]>([
  ['an empty record', [bytes(0, 0, 0, 0)]],
  ['a record that is too long', [bytes(0, 0x20, 0, 1)]],
  ['an unknown tag', [bytes(0, 0, 0, 1, 5)]],
  ['the tag 0', [bytes(0, 0, 0, 1, 0)]],
  ['an empty message', [bytes()]],
  ['65 unread messages', Array.from({ length: 65 }, () => record(5))],
  ['more than 4 MiB unread', [record(2 * MIB), record(2 * MIB), record(5)]],
])('ends a video stream with an error after %s', async (_what, messages) => {
  const { socket, body } = await openStream()
  for (const message of messages) socket.receive(message)
  expect(socket.isOpen).toBe(false)
  await expect(body.read()).rejects.toMatchObject({ status: 503 })
})

it('lets the host send more once the video was read, and reports the end of the stream as an error', async () => {
  const { socket, body } = await openStream()
  socket.receive(record(10))
  // Nothing has been read yet, so receiving alone must not grant more.
  expect(socket.sent).toEqual([firstCredit])
  expect((await body.read()).value).toHaveLength(10)
  expect(socket.sent).toEqual([firstCredit, credit(10)])
  socket.close()
  await expect(body.read()).rejects.toMatchObject({ code: 'device_preview_unavailable' })
})

const geometry = (epoch: number) => JSON.stringify({ type: 'device-preview-geometry', epoch })
const key = '{"type":"key"}'
const reset = '{"type":"reset-video"}'
const framed = (epoch: number, data: string) => JSON.stringify({ version: 1, epoch, binary: false, data })
/**
 * A delayed reset is rebuilt by the relay with `ack: false`, while one sent after the geometry is
 * passed on unchanged.
 */
const ownReset = '{"type":"reset-video","ack":false}'

async function openRelay(allowsInput = true) {
  const socket = new TestSocket()
  const seen: unknown[] = []
  const relayed = await openDevicePreviewRelaySocket('ws://a/', never, allowsInput, lend(socket))
  // Added after the relay's own listener, so it sees only what the relay lets through.
  relayed.addEventListener('message', ({ data }) => seen.push(data))
  return { socket, relayed, seen }
}

it.each<[string, { allowsInput?: boolean; before?: string[]; after?: unknown[]; sent: string[] }]>([
  ['drops input that is sent before the screen size is known', { before: [key], sent: [] }],
  [
    'delays a video reset until the screen size is known, and sends it only once',
    { before: [reset, reset], sent: [framed(7, ownReset)] },
  ],
  ['passes on text input', { after: [key], sent: [framed(7, key)] }],
  [
    'passes on binary input as base64',
    { after: [new Uint8Array([1, 2])], sent: ['{"version":1,"epoch":7,"binary":true,"data":"AQI="}'] },
  ],
  [
    'drops the input of a user who may only view, but passes on a video reset',
    { allowsInput: false, after: [key, reset], sent: [framed(7, reset)] },
  ],
])('a device preview %s', async (_what, { allowsInput, before = [], after = [], sent }) => {
  // Sent while no epoch is known, so the input is lost and two resets leave one.
  const { socket, relayed, seen } = await openRelay(allowsInput)
  for (const message of before) relayed.send(message)
  socket.receive(geometry(7))
  for (const message of after) relayed.send(message as string)
  expect(socket.sent).toEqual([firstCredit, ...sent])
  expect(seen).toEqual([])
})

// The two quotes count as well: 32 * 1024 - 2 letters make exactly 32 KiB, and one more letter is
// too much.
it.each([
  ['accepts JSON of 32 KiB', JSON.stringify('a'.repeat(32 * 1024 - 2)), true],
  ['refuses JSON of more than 32 KiB', JSON.stringify('a'.repeat(32 * 1024 - 1)), false],
  ['refuses invalid JSON', 'tap', false],
])('as input for a device, %s', async (_what, input, isSent) => {
  const { socket, relayed } = await openRelay()
  socket.receive(geometry(1))
  relayed.send(input)
  // An accepted input follows the first credit, which makes 2 messages; a refused one closes the
  // socket and leaves 1.
  expect([socket.isOpen, socket.sent.length]).toEqual([isSent, isSent ? 2 : 1])
})

it.each([
  ['an image', record(2 * MIB), 2 * MIB],
  ['a long text', 'x'.repeat(600), 600],
])('passes on a message from the device that contains %s', async (_what, message, size) => {
  const { socket, seen } = await openRelay()
  socket.receive(message)
  expect(seen).toEqual([message])
  expect(socket.isOpen).toBe(true)
  await vi.waitFor(() => expect(socket.sent).toEqual([firstCredit, credit(size)]))
})

// The 20 letters are refused because short text is parsed as JSON; the 600 letters above pass, as
// text of 512 characters or more isn't parsed.
it.each([
  ['an image that is too large', record(2 * MIB + 1)],
  ['a short text that is not JSON', 'x'.repeat(20)],
  ['a size without a number', '{"type":"device-preview-geometry"}'],
])('closes the connection to a device after a message that contains %s', async (_what, message) => {
  const { socket, seen } = await openRelay()
  socket.receive(message)
  expect(seen).toEqual([])
  expect(socket.isOpen).toBe(false)
  await vi.waitFor(() => expect(socket.sent).toEqual([firstCredit]))
})

it('closes a socket that opens after the preview has ended', async () => {
  const ending = new AbortController()
  const socket = new TestSocket()
  let arrive = (_socket: WebSocket) => {}
  const opening = openSocketAbortable(
    'ws://a/',
    ending.signal,
    () => new Promise((resolve) => (arrive = resolve)),
  )
  // `arrive` is already set here, because `openSocketAbortable` calls `open` before its first
  // `await`.
  ending.abort(new Error('over'))
  await expect(opening).rejects.toThrow('over')
  arrive(socket as unknown as WebSocket)
  await vi.waitFor(() => expect(socket.isOpen).toBe(false))
})

// The cases use an iOS preview with control unless they change it, which is why `/api/devices` and
// `/ws` are refused here.
it.each<[string, Partial<DevicePreview>, string, string]>([
  ['a method other than GET', {}, 'POST /api', '403'],
  ['a path that is not available', {}, 'GET /api/devices', '404'],
  ['another host', {}, 'GET http://b.test/api', 'invalid_device_preview_resource'],
  ['a fragment', {}, 'GET /api#', 'invalid_device_preview_resource'],
  ['another device', {}, 'GET /api?device=d2', 'invalid_device_preview_resource'],
  ['a parameter that only sockets may use', {}, 'GET /api?frame-meta=1', 'invalid_device_preview_resource'],
  ['an invalid frame-meta parameter', {}, 'WS /helper/ws?frame-meta=2', 'invalid_device_preview_resource'],
  ['a device named twice', {}, 'WS /helper/ws?device=d1&device=d1', 'invalid_device_preview_resource'],
  ['the socket path of another platform', {}, 'WS /ws', 'invalid_device_preview_channel'],
  [
    'input although the user may only view',
    { access: 'view' },
    'WS /helper/ws?frame-meta=1',
    'device_control_denied',
  ],
])('refuses the request of a device preview with %s', async (_what, change, request, outcome) => {
  const preview: DevicePreview = {
    id: 'p1',
    sessionId: 's1',
    generation: 1,
    platform: 'ios',
    clientDeviceId: 'd1',
    access: 'control',
    ...change,
  }
  const client = new RemoteHostClient('http://a.test', 'token', () => Promise.reject(new Error('asked')))
  const host = { threadId: 't1', hostThreadId: 't1', client }
  const transport = createDevicePreviewTransport(host, preview, never)
  const [method, path = ''] = request.split(' ')
  const base = client.devicePreviewBaseUrl('t1', preview)
  // The full address of the other host is used as it is; the remaining paths are put below the
  // preview's address.
  const url = path.startsWith('/') ? base + path : path
  const answer =
    method === 'WS' ? transport.createWebSocket(url.replace('http', 'ws')) : transport.fetch(url, { method })
  // A refusal can be a response with a status or an error with a code; both become a string for
  // one comparison.
  const told = await answer.then(
    (response) => String((response as Response).status),
    (error: { code: string }) => error.code,
  )
  expect(told).toBe(outcome)
})
