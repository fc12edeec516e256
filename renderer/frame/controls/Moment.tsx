import { useSyncExternalStore } from 'react'
import { formatFullTime, formatMoment } from './formatRelativeTime.ts'

/** The time of a message: the time of day, and from the next day on also the date. */
export function Moment({ time, className }: { time: Date; className: string }) {
  const today = useSyncExternalStore(followDays, readToday)
  return (
    <time
      dateTime={time.toISOString()}
      title={formatFullTime(time.toISOString())}
      className={`text-xs text-muted tabular-nums ${className}`}
    >
      {formatMoment(time, new Date(today))}
    </time>
  )
}

const readToday = () => new Date().toDateString()

/*
 * A conversation may stay open for days, so check regularly whether a message is from an earlier day and
 * needs a date. All messages share one timer.
 */
const LOOK_EVERY_MS = 60_000
const followers = new Set<() => void>()
let timer: ReturnType<typeof setInterval> | undefined

function followDays(onLook: () => void): () => void {
  followers.add(onLook)
  timer ??= setInterval(() => followers.forEach((look) => look()), LOOK_EVERY_MS)
  return () => {
    followers.delete(onLook)
    if (followers.size > 0) return
    clearInterval(timer)
    timer = undefined
  }
}
