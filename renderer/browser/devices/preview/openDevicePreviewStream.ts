/*
 * Turns socket messages into a byte stream that is read on demand. Messages are checked, queued in
 * `waiting` and taken out by `pull`, which then grants the host as many bytes as were read.
 * Failures, aborts and cancellation all go through `close`, which settles the opening, drops the
 * queue and wakes a waiting `pull`.
 */
import {
  DEVICE_PREVIEW_CREDIT_BYTES,
  MAX_PREVIEW_MESSAGE_BYTES,
  MAX_UNREAD_PREVIEW_BYTES,
  MAX_UNREAD_PREVIEW_MESSAGES,
} from '../../../contracts/wire/devicePreview.ts'
import { DevicePreviewEnvelopeReader } from './DevicePreviewEnvelopeReader.ts'
import {
  openDevicePreviewSocket,
  type OpenSocket,
  openSocketAbortable,
  PREVIEW_OPEN_MS,
} from './openPreviewSocket.ts'
import { devicePreviewCreditMessage, devicePreviewStreamClosedError } from './previewMessages.ts'

/**
 * Opens the host's video stream and returns it as a response. The host only sends a limited amount of data
 * before the reader has read it. If the stream ends by itself, reading fails, because live video has no end.
 */
export async function openDevicePreviewStream(
  url: string,
  signal: AbortSignal,
  open: OpenSocket = openDevicePreviewSocket,
): Promise<Response> {
  const socket = await openSocketAbortable(url, signal, open)
  const waiting: ArrayBuffer[] = []
  let waitingBytes = 0
  // Only validates, but keeps its place between messages, since a record may be split over
  // several.
  const reader = new DevicePreviewEnvelopeReader()
  let settleOpening: { resolve: () => void; reject: (error: unknown) => void }
  const opening = new Promise<void>((resolve, reject) => (settleOpening = { resolve, reject }))
  let isClosed = false
  let isGranted = false
  let wake: (() => void) | undefined
  let body: ReadableStreamDefaultController<Uint8Array>

  const timer = setTimeout(() => close(devicePreviewStreamClosedError()), PREVIEW_OPEN_MS)
  const cancel = () => close(signal.reason ?? devicePreviewStreamClosedError())

  /** Closes the stream. The reader receives `error`, which is only absent if the reader has cancelled. */
  function close(error?: unknown) {
    if (isClosed) return
    // Set first, because `socket.close()` leads to a `close` event, whose listener calls this
    // function again.
    isClosed = true
    waiting.length = 0
    clearTimeout(timer)
    signal.removeEventListener('abort', cancel)
    // Has no effect once the opening has been resolved; before that, it makes the `await` at the
    // end fail.
    settleOpening.reject(error)
    if (error !== undefined) body.error(error)
    wake?.()
    socket.close()
  }

  function grant(bytes: number, packets: number) {
    if (socket.readyState !== socket.OPEN) return
    try {
      socket.send(devicePreviewCreditMessage(bytes, packets))
    } catch {
      close(devicePreviewStreamClosedError())
    }
  }

  function begin() {
    if (isGranted || isClosed) return
    isGranted = true
    clearTimeout(timer)
    grant(DEVICE_PREVIEW_CREDIT_BYTES, MAX_UNREAD_PREVIEW_MESSAGES)
    settleOpening.resolve()
  }

  function take({ data }: MessageEvent<unknown>) {
    if (isClosed) return
    // Text counts as 0 bytes, so it fails the check below just like an empty message.
    const size = data instanceof ArrayBuffer ? data.byteLength : 0
    const fits =
      size >= 1 &&
      size <= MAX_PREVIEW_MESSAGE_BYTES &&
      waitingBytes + size <= MAX_UNREAD_PREVIEW_BYTES &&
      waiting.length < MAX_UNREAD_PREVIEW_MESSAGES
    try {
      if (!fits) throw devicePreviewStreamClosedError()
      reader.push(new Uint8Array(data as ArrayBuffer))
    } catch {
      return close(devicePreviewStreamClosedError())
    }
    waiting.push(data as ArrayBuffer)
    waitingBytes += size
    wake?.()
  }

  const stream = new ReadableStream<Uint8Array>(
    {
      start: (controller) => void (body = controller),
      // With a high-water mark of 0 this runs only when a read is pending, so unread messages stay
      // in `waiting` and count against the limits.
      async pull(controller) {
        while (!isClosed && waiting.length === 0) {
          await new Promise<void>((resolve) => (wake = resolve))
        }
        const chunk = waiting.shift()
        // `close` empties the queue and wakes the loop, so there may be nothing left to deliver.
        if (isClosed || !chunk) return
        waitingBytes -= chunk.byteLength
        controller.enqueue(new Uint8Array(chunk))
        grant(chunk.byteLength, 1)
      },
      cancel: () => close(),
    },
    { highWaterMark: 0 },
  )

  const fail = () => close(devicePreviewStreamClosedError())
  socket.addEventListener('message', take)
  socket.addEventListener('error', fail)
  socket.addEventListener('close', fail)
  socket.addEventListener('open', begin)
  signal.addEventListener('abort', cancel)
  // A signal that is already aborted fires no further event, so `cancel` is called directly.
  if (signal.aborted) cancel()
  else if (socket.readyState === socket.OPEN) begin()
  await opening
  return new Response(stream, {
    headers: { 'content-type': 'application/octet-stream', 'cache-control': 'no-store' },
  })
}
