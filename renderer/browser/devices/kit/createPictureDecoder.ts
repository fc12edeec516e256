import { PREVIEW_TAGS } from '../../../contracts/wire/devicePreview.ts'

/**
 * The maximum number of pictures that may wait to be decoded. After a short pause of the browser, up to this
 * many may be waiting. If there are more, the decoder is too slow and would never catch up.
 */
const MAX_WAITING = 120

type Options = {
  /** Called with each picture. The decoder closes the frame afterwards, so don't keep it. */
  onPicture: (frame: VideoFrame) => void
  /** Called when pictures were lost. Later ones depend on them, so a new key frame is needed. */
  onLost: () => void
  /** Called if this browser doesn't support the video format. */
  onForeign: () => void
}

/** Browsers provide the decoder on secure pages only. */
export const canDecodePictures = (): boolean => typeof VideoDecoder !== 'undefined'

/** Decodes a device's video, with hardware acceleration if the browser supports it. */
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
      // Pictures are shown as soon as they arrive, so the timestamps only have to increase.
      decoder.decode(new EncodedVideoChunk({ type, timestamp: (count += 1), data: payload }))
    },
  }
}

/**
 * Returns the codec string for an H.264 configuration, whose second to fourth bytes contain the profile and
 * the level.
 */
const codecOf = (record: Uint8Array): string =>
  `avc1.${Array.from(record.subarray(1, 4), (byte) => byte.toString(16).padStart(2, '0')).join('')}`
