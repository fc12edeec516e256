/*
 * Connects to a device's preview, decodes the received records into pictures on a canvas, and
 * sends input back over a WebSocket. keepWatching runs one watch after another; each watch owns
 * its connection, decoder and timer, and ends by throwing, which decides between a retry and the
 * error status. Bytes pass through the record reader, then go either to the screen state or to the
 * decoder, whose frames reach draw. The canvas, the input socket and the picture count are shared
 * across attempts, while the store tells the views about status, orientation and picture size.
 */
import { createStore } from 'zustand/vanilla'
import type { DevicePlatform } from '../../../contracts/records/hosts/device.ts'
import {
  PREVIEW_TAGS,
  type PreviewInput,
  type PreviewScreen,
  PreviewScreenSchema,
} from '../../../contracts/wire/devicePreview.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import type { DevicePreviewTransport } from '../preview/createDevicePreviewTransport.ts'
import { DevicePreviewEnvelopeReader } from '../preview/DevicePreviewEnvelopeReader.ts'
import { canDecodePictures, createPictureDecoder } from './createPictureDecoder.ts'
import { type UprightPicture, uprightPicture } from './pictureTurn.ts'

export type DeviceStreamStatus = 'idle' | 'connecting' | 'streaming' | 'reconnecting' | 'error'

export type DeviceStreamOptions = {
  platform: DevicePlatform
  baseUrl: string
  device: string
  transport: DevicePreviewTransport
  inputEnabled: boolean
}

export type DeviceStreamState = {
  status: DeviceStreamStatus
  screen: PreviewScreen
  /** Undefined before the first picture. */
  picture?: UprightPicture
  pressButton: (name: string) => void
}

export type DeviceStream = ReturnType<typeof createDeviceStream>

/** Thrown if the connection works, but can't show a picture. Reconnecting wouldn't help then. */
class NoPictureError extends Error {
  override name = 'NoPictureError'
}

const FIRST_PAUSE_MS = 500
const MAX_FAILURES = 5
/**
 * How long to wait for the first picture before the stream counts as failed. Devices send it immediately,
 * even if the screen doesn't change.
 */
const FIRST_PICTURE_MS = 20_000
/** Splits a text into pieces that fit in one message, even if every character is escaped. */
const TEXT_PIECES = /.{1,2000}/gsu

/** Draws a device's live stream on a canvas, and sends input back. Reconnects automatically. */
export function createDeviceStream(options: DeviceStreamOptions) {
  const { platform, baseUrl, device, transport, inputEnabled } = options
  let canvas: HTMLCanvasElement | null = null
  let inputSocket: WebSocket | undefined
  let drawn = 0
  // Without an open attempt there is no socket, so input is dropped silently rather than queued.
  const send = (input: PreviewInput) => inputSocket?.send(JSON.stringify(input))

  const store = createStore<DeviceStreamState>()(() => ({
    status: 'idle',
    screen: { orientation: 'portrait' },
    pressButton: (name) => send({ type: 'button', name }),
  }))
  const { getState, setState } = store

  function draw(frame: VideoFrame) {
    const { displayWidth: width, displayHeight: height } = frame
    drawn += 1
    if (canvas) {
      // Setting a canvas size clears it and is costly, so it happens only when the frame size
      // differs.
      if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
      canvas.getContext('2d')?.drawImage(frame, 0, 0)
    }
    const { status, picture: last, screen } = getState()
    const picture = uprightPicture(width, height, screen.orientation)
    const isAsBefore =
      last?.width === picture.width && last.height === picture.height && last.turn === picture.turn
    // The store changes only if the status, size or turn does. Otherwise its subscribers would be
    // notified on each frame.
    if (status !== 'streaming' || !isAsBefore) setState({ status: 'streaming', picture })
  }

  const urlOf = (path: string, isSocket = false) =>
    `${isSocket ? baseUrl.replace(/^http/, 'ws') : baseUrl}${path}?device=${encodeURIComponent(device)}`

  /** Shows the stream until it fails, so this never resolves. */
  async function watch(signal: AbortSignal): Promise<never> {
    const connection = new AbortController()
    // Aborts when the caller stops the stream or when this attempt fails, and carries over the
    // reason of whichever came first.
    const until = AbortSignal.any([signal, connection.signal])
    const decoder = createPictureDecoder({
      onPicture: draw,
      // With a socket, the device can be asked to restart the video. Without one there is no way
      // to ask, so the attempt fails and a new connection is made.
      onLost: () =>
        inputSocket ? send({ type: 'reset-video' }) : connection.abort(new Error('No picture.')),
      onForeign: () => connection.abort(new NoPictureError('This browser does not know the video.')),
    })
    const reader = createRecordReader((tag, payload) => {
      if (tag === PREVIEW_TAGS.screen) setState({ screen: readScreen(payload) })
      else decoder.take(tag, payload)
    })
    const take = (bytes: Uint8Array) => {
      // An error thrown inside the socket's message listener would never reach watch, so it is
      // passed on through the connection's signal.
      try {
        reader.push(bytes)
      } catch (error) {
        connection.abort(error)
      }
    }
    // The count runs on across attempts, so the timer compares it with its value at the start of
    // this one.
    const before = drawn
    const patience = setTimeout(() => {
      if (drawn === before) connection.abort(new NoPictureError("The device isn't sending images."))
    }, FIRST_PICTURE_MS)
    try {
      // On Android the video itself arrives over the socket, so it is opened even without input.
      // Other platforms load the video with fetch below and need the socket only for input.
      if (platform === 'android' || inputEnabled) {
        const path = platform === 'android' ? '/ws' : '/helper/ws'
        const socket = await transport.createWebSocket(urlOf(path, true), until)
        inputSocket = socket
        socket.addEventListener('close', () => connection.abort(new Error('The socket was closed.')))
        socket.addEventListener('message', ({ data }) => {
          if (data instanceof ArrayBuffer) take(new Uint8Array(data))
        })
      }
      // The await matters: returning the bare promise would run the finally block at once and
      // close the decoder while the stream is still in use.
      if (platform === 'android') return await failureOf(until)
      const stream = `/helper/${encodeURIComponent(device)}/stream.avcc`
      const { body } = await transport.fetch(urlOf(stream), { signal: until })
      if (!body) throw new Error('The host sends no picture.')
      for (const pieces = body.getReader(); ;) {
        // There is no value once the body has ended. That counts as a failure, so keepWatching
        // connects again.
        const { value } = await pieces.read()
        if (!value) throw new Error('The picture has ended.')
        take(value)
      }
    } finally {
      clearTimeout(patience)
      connection.abort()
      // Makes send do nothing until the next attempt has its own socket.
      inputSocket = undefined
      decoder.close()
    }
  }

  async function keepWatching(signal: AbortSignal): Promise<void> {
    let failures = 0
    setState({ status: 'connecting' })
    for (;;) {
      try {
        await watch(signal)
      } catch (error) {
        if (signal.aborted) return
        // Each attempt starts with another status, so "streaming" means that this one has drawn a
        // picture. Only failures in a row without a picture add up.
        if (getState().status === 'streaming') failures = 0
        failures += 1
        if (failures > MAX_FAILURES || isFinal(error)) return setState({ status: 'error' })
      }
      setState({ status: getState().picture ? 'reconnecting' : 'connecting' })
      // The pauses are 500, 1000, 2000, 4000 and 8000 ms. The sixth failure in a row ends in the
      // error status instead.
      await new Promise((resolve) => setTimeout(resolve, FIRST_PAUSE_MS * 2 ** (failures - 1)))
      if (signal.aborted) return
    }
  }

  return {
    store,
    /** Sets the canvas for all following pictures. */
    drawOn(target: HTMLCanvasElement | null) {
      canvas = target
    },
    /** Starts the stream. Returns a function that stops it. */
    begin(): () => void {
      const ending = new AbortController()
      if (canDecodePictures()) void keepWatching(ending.signal)
      else setState({ status: 'error' })
      return () => ending.abort()
    },
    input: {
      sendTouch: (point: Point | undefined) => send({ type: 'touch', points: point ? [point] : [] }),
      sendMultiTouch: (points: Point[]) => send({ type: 'touch', points }),
      cancelInput: () => send({ type: 'cancel' }),
      sendScroll: (at: Point, x: number, y: number) => send({ type: 'scroll', at, x, y }),
      /** Sends a key to the device. Returns false for keys that the window should handle. */
      sendKey({ type, key, code }: Pick<KeyboardEvent, 'type' | 'key' | 'code'>): boolean {
        // Single characters are sent, and so are the named keys in DEVICE_KEYS. Others, such as
        // "Escape" or "Tab", return false.
        if (key.length > 1 && !DEVICE_KEYS.has(key)) return false
        send({ type: 'key', phase: type === 'keydown' ? 'down' : 'up', key, code })
        return true
      },
      async pasteText(text: string): Promise<void> {
        // Text of 4500 characters goes out as pieces of 2000, 2000 and 500. Empty text matches
        // nothing, so nothing is sent.
        for (const piece of text.match(TEXT_PIECES) ?? []) send({ type: 'text', text: piece })
      },
      fold: (angle: number) => send({ type: 'fold', angle }),
    },
  }
}

export type Point = { x: number; y: number }

const DEVICE_KEYS = new Set([
  'Enter',
  'Backspace',
  'Delete',
  'Home',
  'End',
  'PageUp',
  'PageDown',
  'ArrowUp',
  'ArrowDown',
  'ArrowLeft',
  'ArrowRight',
])

/** Whether a retry would fail in the same way. */
const isFinal = (error: unknown): boolean =>
  error instanceof NoPictureError ||
  (error instanceof RemoteRequestError && [400, 401, 403, 404, 410, 501].includes(error.status))

const failureOf = (signal: AbortSignal): Promise<never> =>
  new Promise((_, reject) => {
    const fail = () => reject(signal.reason as Error)
    // A signal that has already aborted doesn't fire the event again, so without this check the
    // promise would stay pending forever.
    if (signal.aborted) fail()
    else signal.addEventListener('abort', fail, { once: true })
  })

/** Collects the parts of each record in the stream, and passes on complete records. */
function createRecordReader(take: (tag: number, payload: Uint8Array<ArrayBuffer>) => void) {
  let parts: Uint8Array[] = []
  // Parts are kept across calls until the last one arrives. Parts of 3 and 5 bytes become one
  // payload of 8, with the second copied to offset 3.
  return new DevicePreviewEnvelopeReader((tag, part, isLast) => {
    parts.push(part)
    if (!isLast) return
    const payload = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0))
    let at = 0
    for (const piece of parts) {
      payload.set(piece, at)
      at += piece.length
    }
    parts = []
    take(tag, payload)
  })
}

/**
 * Throws on malformed JSON or an unexpected shape, which ends the attempt through the catch in
 * take.
 */
const readScreen = (payload: Uint8Array): PreviewScreen =>
  PreviewScreenSchema.parse(JSON.parse(new TextDecoder().decode(payload)))
