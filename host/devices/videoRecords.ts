import { PREVIEW_TAGS } from '../../renderer/contracts/wire/devicePreview.ts'

type Tag = (typeof PREVIEW_TAGS)[keyof typeof PREVIEW_TAGS]

export type VideoRecords = {
  push(bytes: Buffer): void
  /**
   * Call when no data has arrived for a moment, because the last unit of the video is complete then. The data
   * itself only shows this once the next unit begins.
   */
  flush(): void
}

const UNIT_START = Buffer.from([0, 0, 1])
const UNIT = { picture: 1, keyPicture: 5, sequence: 7, pictures: 8 }

/**
 * Converts the H.264 stream that Android prints into the records that viewers read. In the stream, a mark
 * begins each unit; in a record, each unit follows its length.
 */
export function createVideoRecords(send: (tag: Tag, record: Buffer) => void): VideoRecords {
  let pending: Buffer = Buffer.alloc(0)
  let searched = 0
  let isInUnit = false
  let sequence: Buffer | undefined
  let picture: Buffer[] = []
  let isKey = false

  function endPicture(): void {
    if (picture.length > 0) {
      const tag = isKey ? PREVIEW_TAGS.keyFrame : PREVIEW_TAGS.deltaFrame
      send(tag, previewRecord(tag, Buffer.concat(picture.flatMap((unit) => [lengthOf(unit), unit]))))
    }
    picture = []
    isKey = false
  }

  function take(unit: Buffer): void {
    const kind = unit[0]! & 31
    if (kind === UNIT.picture || kind === UNIT.keyPicture) {
      // This bit is set in the first part of a picture, so the previous picture is complete.
      if (unit[1]! & 0x80) endPicture()
      picture.push(unit)
      isKey ||= kind === UNIT.keyPicture
      return
    }
    endPicture()
    if (kind === UNIT.sequence) sequence = unit
    if (kind === UNIT.pictures && sequence)
      send(PREVIEW_TAGS.format, previewRecord(PREVIEW_TAGS.format, decoderConfiguration(sequence, unit)))
  }

  return {
    push(bytes) {
      pending = Buffer.concat([pending, bytes])
      for (;;) {
        const mark = pending.indexOf(UNIT_START, searched)
        if (mark < 0) {
          searched = Math.max(0, pending.length - 2)
          return
        }
        const unit = pending.subarray(0, pending[mark - 1] === 0 ? mark - 1 : mark)
        if (isInUnit && unit.length > 1) take(unit)
        pending = pending.subarray(mark + UNIT_START.length)
        searched = 0
        isInUnit = true
      }
    },
    flush() {
      if (isInUnit && pending.length > 1) take(pending)
      pending = Buffer.alloc(0)
      searched = 0
      isInUnit = false
      endPicture()
    },
  }
}

export function previewRecord(tag: Tag, payload: Buffer): Buffer {
  const head = Buffer.alloc(5)
  head.writeUInt32BE(payload.length + 1)
  head[4] = tag
  return Buffer.concat([head, payload])
}

function lengthOf(unit: Buffer): Buffer {
  const length = Buffer.alloc(4)
  length.writeUInt32BE(unit.length)
  return length
}

/** The "avcC" record: version, profile, lengths of four bytes, then one parameter set of each kind. */
function decoderConfiguration(sequence: Buffer, pictures: Buffer): Buffer {
  const counted = (unit: Buffer) => Buffer.concat([lengthOf(unit).subarray(2), unit])
  return Buffer.concat([
    Buffer.from([1, sequence[1]!, sequence[2]!, sequence[3]!, 0xff, 0xe1]),
    counted(sequence),
    Buffer.from([1]),
    counted(pictures),
  ])
}
