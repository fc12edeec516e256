/*
 * Shows the state of a check in its tone's colour, preceded by a duration where one can be
 * computed. A running check counts up with a timer of its own; otherwise the duration is the
 * difference between the two reported times.
 */
import { useEffect, useState } from 'react'
import type { PrCheck } from '../../contracts/records/git/pullRequest.ts'
import { formatDurationSeconds } from '../../frame/controls/formatDurationSeconds.ts'
import { type Message, msg, t } from '../../frame/text/t.ts'
import { type CiCheckClass, type CiTone, classifyCiCheck } from '../../sidebar/pullRequests/ciChecks.ts'

/**
 * The `Record` type makes a status without a text a compile error.
 */
const STATUS_TEXTS: Record<CiCheckClass['status'], Message> = {
  passed: msg('Passed', 'state of a check'),
  running: msg('Running', 'state of a check'),
  pending: msg('Pending', 'state of a check'),
  cancelled: msg('Cancelled', 'state of a check'),
  skipped: msg('Skipped', 'state of a check'),
  neutral: msg('Neutral', 'state of a check'),
  failed: msg('Failed', 'state of a check'),
  completed: msg('Completed', 'state of a check'),
  unknown: msg('Unknown', 'state of a check'),
}

const TONE_CLASSES: Record<CiTone, string> = {
  success: 'text-success',
  warning: 'text-warning',
  danger: 'text-danger',
  neutral: 'text-muted',
}

/** How a check stands, after the time that it took or has taken so far. */
export function CheckStatusLabel({ check, className = '' }: { check: PrCheck; className?: string }) {
  const { status, tone } = classifyCiCheck(check)
  // Forges give the year 1 for what has not happened yet.
  const start = Date.parse(check.startedAt)
  // The year 1 parses to a negative number and an unreadable date to `NaN`. Both fail this
  // comparison, so no timer starts.
  const isTicking = status === 'running' && start > 0
  const [now, setNow] = useState(Date.now)
  // Stops the timer when the check ends or the label is unmounted.
  useEffect(() => {
    if (!isTicking) return undefined
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [isTicking])

  // Without a usable end, `end >= start` is false and only the state is shown. An end 90 seconds
  // after the start passes 90 to the formatter.
  const end = isTicking ? now : Date.parse(check.completedAt)
  return (
    <span className={`whitespace-nowrap ${TONE_CLASSES[tone]} ${className}`}>
      {start > 0 && end >= start && (
        <span className="text-muted tabular-nums">{`${formatDurationSeconds((end - start) / 1000)} · `}</span>
      )}
      {t(STATUS_TEXTS[status])}
    </span>
  )
}
