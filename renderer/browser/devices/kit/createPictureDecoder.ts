import { PREVIEW_TAGS } from '../../../contracts/wire/devicePreview.ts'

/** After a pause, many pictures come at once. A decoder that is further behind than that never catches up. */
const MAX_WAITING = 120

type Options = {
  /** It is closed afterwards. */
  onPicture: (frame: VideoFrame) => void
  /** Pictures build on lost ones, until one comes that stands by itself. */
  onLost: () => void
  /** This browser can't show such a video at all. */
  onForeign: () => void
}

/** Only pages with a secure address may decode. */
export const canDecodePictures = (): boolean => typeof VideoDecoder !== 'undefined'

/** Decodes the pictures of a device's video, with whatever hardware the browser has for that. */
export function createPictureDecoder({ onPicture, onLost, onForeign }: Options) {
  let format: VideoDecoderConfig | undefined
  let decoder: VideoDecoder | undefined
  let needsKeyFrame = true
  let count = 0

  function fail() {
    decoder = undefined
    if (!needsKeyFrame) onLost()
    needsKeyFrame = true
  }

  function open(): VideoDecoder {
    const opened = new VideoDecoder({
      output(frame) {
        onPicture(frame)
        frame.close()
      },
      error({ name }) {
        if (opened !== decoder) return
        if (name === 'NotSupportedError') onForeign()
        else fail()
      },
    })
    opened.configure(format!)
    return opened
  }

  function close() {
    if (decoder && decoder.state !== 'closed') decoder.close()
    decoder = undefined
    needsKeyFrame = true
  }

  return {
    close,
    take(tag: number, payload: Uint8Array<ArrayBuffer>) {
      if (tag === PREVIEW_TAGS.format) {
        close()
        format = { codec: codecOf(payload), description: payload.slice(), optimizeForLatency: true }
        return
      }
      const type = tag === PREVIEW_TAGS.keyFrame ? 'key' : 'delta'
      if (!format || (needsKeyFrame && type === 'delta')) return
      if (decoder && decoder.decodeQueueSize > MAX_WAITING) {
        decoder.close()
        return fail()
      }
      decoder ??= open()
      needsKeyFrame = false
      // Pictures are shown as they come, so their times only have to rise.
      decoder.decode(new EncodedVideoChunk({ type, timestamp: (count += 1), data: payload }))
    },
  }
}

/** The record's second to fourth byte name profile and level. */
const codecOf = (record: Uint8Array): string =>
  `avc1.${Array.from(record.subarray(1, 4), (byte) => byte.toString(16).padStart(2, '0')).join('')}`
