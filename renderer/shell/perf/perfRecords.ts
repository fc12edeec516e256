/*
 * Converts the browser's performance entries to plain records. Browsers fill in different fields. An unusable
 * entry becomes null.
 */

export type EventTimingRecord = NonNullable<ReturnType<typeof toEventTimingRecord>>
export type LongTaskRecord = NonNullable<ReturnType<typeof toLongTaskRecord>>
export type LongAnimationFrameRecord = NonNullable<ReturnType<typeof toLongAnimationFrameRecord>>

const KEPT_SCRIPTS = 5
/**
 * Matches text that begins with a scheme or a slash, such as `blob:` or `/js/app.js`. An invoker
 * like `BUTTON#save.onclick` doesn't match, as the `#` comes before any colon, so it's kept whole.
 */
const LOCATION = /^(?:[a-z][a-z\d+.-]*:|[/\\])/i

/**
 * Object() turns null and undefined into an empty object, so reading a field gives undefined
 * instead of throwing.
 */
const fieldsOf = (entry: unknown) => Object(entry) as Record<string, unknown>
const text = (value: unknown) => (typeof value === 'string' ? value : null)
const number = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : null)
/**
 * A value that isn't a finite number counts as -1 here and fails the check together with negative
 * ones, while 0 passes.
 */
const amount = (value: unknown) => ((number(value) ?? -1) >= 0 ? number(value) : null)

export function toEventTimingRecord(raw: unknown) {
  const entry = fieldsOf(raw)
  const startMs = number(entry.startTime)
  const begin = number(entry.processingStart)
  const end = number(entry.processingEnd)
  // The times must be in order, or the differences below would be negative. With 100, 108 and 130,
  // the input delay is 8 ms and the processing takes 22 ms.
  if (startMs === null || begin === null || end === null || begin < startMs || end < begin) return null
  return {
    name: text(entry.name),
    interactionId: amount(entry.interactionId),
    startMs,
    inputDelayMs: begin - startMs,
    processingMs: end - begin,
    interactionDurationMs: amount(entry.duration),
  }
}

export function toLongTaskRecord(raw: unknown) {
  const startMs = number(fieldsOf(raw).startTime)
  const durationMs = amount(fieldsOf(raw).duration)
  return startMs === null || durationMs === null ? null : { startMs, durationMs }
}

export function toLongAnimationFrameRecord(raw: unknown) {
  const frame = toLongTaskRecord(raw)
  if (!frame) return null
  const { blockingDuration, renderStart, scripts } = fieldsOf(raw)
  // A frame that starts at 200 and lasts 80 ms ends at 280, so a `renderStart` of 250 gives 30 ms
  // of rendering. A value outside the frame, such as 0, gives null.
  const end = frame.startMs + frame.durationMs
  const render = number(renderStart)
  return {
    ...frame,
    blockingDurationMs: number(blockingDuration),
    renderMs: render !== null && render >= frame.startMs && render <= end ? end - render : null,
    scripts: (Array.isArray(scripts) ? scripts : [])
      .flatMap((script) => toScriptRecord(script) ?? [])
      .sort((a, b) => b.durationMs - a.durationMs)
      .slice(0, KEPT_SCRIPTS),
  }
}

function toScriptRecord(raw: unknown) {
  const script = fieldsOf(raw)
  const durationMs = number(script.duration)
  // Scripts are ranked by duration, so one without a duration can't be placed and is left out of
  // the frame's list.
  if (durationMs === null) return null
  const invoker = text(script.invoker)
  return {
    invoker: invoker && LOCATION.test(invoker) ? fileNameOf(invoker) : invoker,
    invokerType: text(script.invokerType),
    sourceFile: fileNameOf(text(script.sourceURL)),
    sourceFunctionName: text(script.sourceFunctionName),
    sourceCharPosition: number(script.sourceCharPosition),
    durationMs,
    forcedStyleAndLayoutMs: number(script.forcedStyleAndLayoutDuration),
  }
}

/**
 * Returns only a file's name. The performance records are shared, and must not contain hosts, folders,
 * queries or inlined sources.
 */
function fileNameOf(location: string | null): string | null {
  // A data URL contains the source itself, and splitting it could return a piece of that. For
  // other locations the query is cut before the split, as it may contain slashes:
  // `/js/app.js?from=/x` becomes `app.js`. A location that ends in a slash has no last part and
  // becomes null.
  if (!location || /^data:/i.test(location)) return null
  return (
    location
      .replace(/[?#].*/s, '')
      .split(/[/\\]/)
      .at(-1) || null
  )
}
