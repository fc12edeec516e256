/*
 * Replaces the `send` of a socket and listens to its messages before the viewer can. Outgoing
 * input is dropped until the host has reported an epoch, then wrapped in a frame that carries it.
 * Incoming messages are handled here, passed to the viewer or refused, which closes the socket;
 * the size of those passed on is granted to the host again. The two directions share the epoch and
 * the owed reset.
 */
import { parseJson } from '../../../contracts/helpers/parseJson.ts'
import {
  DEVICE_PREVIEW_CREDIT_BYTES,
  type DevicePreviewGeometry,
  DevicePreviewGeometrySchema,
  MAX_PREVIEW_INPUT_BYTES,
  MAX_PREVIEW_INPUT_FRAME_BYTES,
  MAX_PREVIEW_MESSAGE_BYTES,
  MAX_UNREAD_PREVIEW_BYTES,
  MAX_UNREAD_PREVIEW_MESSAGES,
} from '../../../contracts/wire/devicePreview.ts'
import {
  openDevicePreviewSocket,
  type OpenSocket,
  openSocketAbortable,
  PREVIEW_OPEN_MS,
} from './openPreviewSocket.ts'
import { devicePreviewCreditMessage, messageByteLength } from './previewMessages.ts'

/** Messages about the screen's size are shorter than this, so longer ones needn't be parsed. */
const MAX_GEOMETRY_LENGTH = 512

/**
 * Opens the socket between the device viewer and the host. The viewer uses it like any other WebSocket. Each
 * input is sent with the version of the screen's layout that the user saw, so that the host can ignore
 * outdated taps. The socket closes if a message exceeds a limit.
 */
export async function openDevicePreviewRelaySocket(
  url: string,
  signal: AbortSignal,
  allowsInput: boolean,
  open: OpenSocket = openDevicePreviewSocket,
): Promise<WebSocket> {
  const socket = await openSocketAbortable(url, signal, open)
  // Bound before `socket.send` is replaced below; otherwise frames would go through `send` again.
  const sendToHost = socket.send.bind(socket)
  let epoch: DevicePreviewGeometry['epoch'] | undefined
  let owesReset = false
  let isGranted = false
  let unreadBytes = 0
  let unreadMessages = 0

  const close = () => socket.close()
  const isOpen = () => !signal.aborted && socket.readyState === socket.OPEN
  const timer = setTimeout(close, PREVIEW_OPEN_MS)

  function trySending(message: string) {
    try {
      sendToHost(message)
    } catch {
      close()
    }
  }

  // Runs on the `open` event, or directly if the socket is already open; `isGranted` keeps the
  // first credit from being sent twice.
  function begin() {
    if (isGranted) return
    isGranted = true
    clearTimeout(timer)
    trySending(devicePreviewCreditMessage(DEVICE_PREVIEW_CREDIT_BYTES, MAX_UNREAD_PREVIEW_MESSAGES))
  }

  function send(payload: unknown) {
    if (!isOpen()) return
    let isReset = false
    if (typeof payload === 'string') {
      const message = parseJson(payload)
      if (message === undefined) return close()
      isReset = typeOf(message) === 'reset-video'
    }
    if (!allowsInput && !isReset) return
    // Without an epoch, input is dropped, but a video reset is remembered as one flag, so several
    // requests become one.
    if (epoch === undefined) {
      owesReset ||= isReset
      return
    }
    const bytes = bytesOf(payload)
    if (!bytes || bytes.byteLength > MAX_PREVIEW_INPUT_BYTES) return close()
    const binary = typeof payload !== 'string'
    // The size check above also limits how many arguments this spread passes. The bytes 1 and 2
    // become `AQI=`.
    const data = binary ? btoa(String.fromCharCode(...bytes)) : payload
    const frame = JSON.stringify({ version: 1, epoch, binary, data })
    // Checked separately, since base64 and JSON escaping can make the frame much longer than the
    // input.
    if (messageByteLength(frame) > MAX_PREVIEW_INPUT_FRAME_BYTES) return close()
    trySending(frame)
  }

  function judge(data: unknown): 'viewer' | 'relay' | 'refused' {
    if (signal.aborted) return 'refused'
    // Short JSON that isn't about the geometry goes on to the viewer and is counted like longer
    // messages. Geometry itself isn't counted.
    if (typeof data === 'string' && data.length < MAX_GEOMETRY_LENGTH) {
      const message = parseJson(data)
      if (message === undefined) return 'refused'
      if (typeOf(message) === 'device-preview-geometry') return takeGeometry(message) ? 'relay' : 'refused'
    }
    const size = messageByteLength(data)
    if (size < 1 || size > MAX_PREVIEW_MESSAGE_BYTES) return 'refused'
    if (unreadBytes + size > MAX_UNREAD_PREVIEW_BYTES) return 'refused'
    if (unreadMessages >= MAX_UNREAD_PREVIEW_MESSAGES) return 'refused'
    unreadBytes += size
    unreadMessages += 1
    // Runs after `judge` has returned, so messages dispatched in the same synchronous run add up
    // against the limits first.
    queueMicrotask(() => {
      unreadBytes -= size
      unreadMessages -= 1
      if (isOpen()) trySending(devicePreviewCreditMessage(size, 1))
    })
    return 'viewer'
  }

  function takeGeometry(message: unknown): boolean {
    const geometry = DevicePreviewGeometrySchema.safeParse(message).data
    if (!geometry) return false
    // Must be set before the owed reset is sent, or `send` would only remember it again.
    epoch = geometry.epoch
    if (owesReset) {
      owesReset = false
      send(JSON.stringify({ type: 'reset-video', ack: false }))
    }
    return true
  }

  function take(event: MessageEvent<unknown>) {
    const receiver = judge(event.data)
    // This listener was added first, so it can still hide the message from the viewer's listeners.
    if (receiver !== 'viewer') event.stopImmediatePropagation()
    if (receiver === 'refused') close()
  }

  socket.addEventListener('message', take)
  socket.addEventListener('open', begin)
  socket.addEventListener('close', () => {
    clearTimeout(timer)
    signal.removeEventListener('abort', close)
  })
  signal.addEventListener('abort', close)
  socket.send = send
  if (socket.readyState === socket.OPEN) begin()
  return socket
}

const typeOf = (message: unknown): unknown =>
  typeof message === 'object' && message !== null && 'type' in message ? message.type : undefined

function bytesOf(payload: unknown): Uint8Array | undefined {
  if (typeof payload === 'string') return new TextEncoder().encode(payload)
  if (payload instanceof ArrayBuffer) return new Uint8Array(payload)
  if (!ArrayBuffer.isView(payload)) return undefined
  // Keeps the view's offset and length, so that only its part of a larger buffer is sent.
  return new Uint8Array(payload.buffer, payload.byteOffset, payload.byteLength)
}
