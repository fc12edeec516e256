import type { RuntimeItem, StreamRetention } from './types.ts'

/*
 * A command may print without end. Of a very long stream, only the beginning and the end are kept, with a
 * line in between that says how much is missing. All lengths are in UTF-16 code units.
 */

export const LIVE_HEAD_LIMIT = 256_000
export const STREAM_TAIL_LIMIT = 4_000_000

/**
 * The limit for the beginning of streams that are loaded with a thread's history. Such a stream may already
 * be cut, and then contains the line that says how much is missing. The higher limit leaves room for that
 * line, so that the stream isn't cut again.
 */
const HISTORY_HEAD_LIMIT = LIVE_HEAD_LIMIT + 128

/**
 * Of a long stream, only the beginning and the end are kept. Cutting out the middle copies the whole text,
 * which is too slow to do for every delta. So the end may grow by this much before the next cut. When the
 * item completes, the text is cut to its final length.
 */
const TAIL_OVERHANG = 256_000

export type RetainedText = { text: string; retention: StreamRetention | undefined }

export function appendStreamText(
  current: string,
  delta: string,
  retention: StreamRetention | undefined,
): RetainedText {
  if (delta === '') return { text: current, retention }
  if (retention && retention.elidedChars > 0) {
    const tailLength = current.length - retention.tailStart + delta.length
    if (tailLength <= STREAM_TAIL_LIMIT + TAIL_OVERHANG) return { text: current + delta, retention }
  }
  return retainStreamText(current, delta, retention)
}

export function replaceStreamText(text: string, previous: StreamRetention | undefined): RetainedText {
  const replacementRevision = (previous?.replacementRevision ?? 0) + 1
  return retainStreamText('', text, { ...uncut(LIVE_HEAD_LIMIT), replacementRevision })
}

/** Appends the delta to the text, and cuts the result to its limits. */
export function retainStreamText(
  current: string,
  delta: string,
  retention: StreamRetention | undefined,
): RetainedText {
  const {
    headLimit,
    headChars,
    tailStart,
    elidedChars,
    replacementRevision = 0,
  } = retention ?? uncut(LIVE_HEAD_LIMIT)
  const tail = elidedChars > 0 ? current.slice(tailStart) : current
  const length = tail.length + delta.length
  const excess = length - STREAM_TAIL_LIMIT
  if (elidedChars > 0 ? excess <= 0 : excess <= headLimit) return { text: current + delta, retention }

  // Decide where to cut before joining the old text with the new one. Cutting a joined text would copy it
  // once more.
  const codeAt = (index: number) =>
    index < tail.length ? tail.charCodeAt(index) : delta.charCodeAt(index - tail.length)
  const splitsPair = (index: number) => isPair(codeAt(index - 1), codeAt(index))
  const slice = (start: number, end = length) =>
    tail.slice(start, end) + delta.slice(Math.max(0, start - tail.length), Math.max(0, end - tail.length))

  const tailFrom = splitsPair(excess) ? excess + 1 : excess
  const headEnd = splitsPair(headLimit) ? headLimit - 1 : headLimit
  const head = elidedChars > 0 ? current.slice(0, headChars) : slice(0, headEnd)
  const elided = elidedChars > 0 ? elidedChars + tailFrom : tailFrom - headEnd
  const start = head + elisionMarker(head, elided)
  return {
    text: start + slice(tailFrom),
    retention: {
      headLimit,
      headChars: head.length,
      tailStart: start.length,
      elidedChars: elided,
      replacementRevision,
    },
  }
}

/**
 * Cuts a completed item's streams to their final length. Until then they may be longer, because cutting them
 * for every delta would be too slow.
 */
export function settleStreams(item: RuntimeItem): RuntimeItem {
  return mapStreams(item, (text, retention) =>
    retention && retention.elidedChars > 0 ? retainStreamText(text, '', retention) : { text, retention },
  )
}

/** For items of a host's history: cuts streams that their host left too long. */
export function applyStreamRetention(item: RuntimeItem): RuntimeItem {
  return mapStreams(item, (text, retention) =>
    retention ? { text, retention } : retainStreamText('', text, UNCUT_HISTORY),
  )
}

/**
 * Returns where to cut the text, so that no character is split: at the index, or one before it if the index
 * is between the two code units of one character.
 */
export function surrogateSafeIndex(text: string, index: number): number {
  const isInside = index > 0 && index < text.length
  return isInside && isPair(text.charCodeAt(index - 1), text.charCodeAt(index)) ? index - 1 : index
}

function mapStreams(
  item: RuntimeItem,
  retain: (text: string, retention: StreamRetention | undefined) => RetainedText,
): RuntimeItem {
  let { streams, streamRetention } = item
  for (const [name, text] of Object.entries(item.streams)) {
    if (text === undefined) continue
    const next = retain(text, item.streamRetention?.[name])
    if (next.text !== text) streams = { ...streams, [name]: next.text }
    if (next.retention && next.retention !== item.streamRetention?.[name]) {
      streamRetention = { ...streamRetention, [name]: next.retention }
    }
  }
  if (streams === item.streams && streamRetention === item.streamRetention) return item
  return { ...item, streams, ...(streamRetention && { streamRetention }) }
}

function elisionMarker(head: string, elided: number): string {
  return `${head.endsWith('\n') ? '' : '\n'}[... quorvane elided ${elided} characters of earlier output ...]\n`
}

function uncut(headLimit: number): StreamRetention {
  return { headLimit, headChars: 0, tailStart: 0, elidedChars: 0 }
}

const UNCUT_HISTORY: StreamRetention = uncut(HISTORY_HEAD_LIMIT)

const isPair = (high: number, low: number) => (high & 0xfc00) === 0xd800 && (low & 0xfc00) === 0xdc00
