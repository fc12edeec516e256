/*
 * Shows the state of a CI check as an icon, and as a label with its duration. `classifyCiCheck`
 * supplies a tone, which sets the colour and the icon, and a finer status, which sets the label's
 * text. The duration of a running check counts up each second; that of other checks spans from
 * start to completion.
 */
import { CircleCheck, CircleDashed, CircleMinus, CircleX, type LucideIcon } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { PrCheck } from '../../../contracts/records/git/pullRequest.ts'
import { formatDurationSeconds } from '../../../frame/controls/formatDurationSeconds.ts'
import { type Message, msg, t } from '../../../frame/text/t.ts'
import { type CiCheckClass, type CiTone, classifyCiCheck } from '../../../state/git/pullRequests/ciChecks.ts'

export const CI_TONE_CLASSES: Record<CiTone, string> = {
  success: 'text-success',
  warning: 'text-warning',
  danger: 'text-danger',
  neutral: 'text-muted',
}

const ICONS: Record<CiTone, LucideIcon> = {
  success: CircleCheck,
  warning: CircleDashed,
  danger: CircleX,
  neutral: CircleMinus,
}

const LABELS: Record<CiCheckClass['status'], Message> = {
  passed: msg('Passed', 'state of a check'),
  running: msg('Running', 'state of a check'),
  pending: msg('Waiting', 'state of a check'),
  cancelled: msg('Cancelled', 'state of a check'),
  skipped: msg('Skipped', 'state of a check'),
  neutral: msg('Neutral', 'state of a check'),
  failed: msg('Failed', 'state of a check'),
  completed: msg('Completed', 'state of a check'),
  unknown: msg('Unknown', 'state of a check'),
}

/**
 * The icon is hidden from screen readers, so the state must also be given as text nearby.
 */
export function CiCheckIcon({ check, className = 'size-4' }: { check: PrCheck; className?: string }) {
  const { tone } = classifyCiCheck(check)
  const Icon = ICONS[tone]
  return <Icon aria-hidden className={`shrink-0 ${CI_TONE_CLASSES[tone]} ${className}`} />
}

/** The state of a check, and how long it has taken. */
export function CiCheckStatusLabel({ check }: { check: PrCheck }) {
  const { status, tone } = classifyCiCheck(check)
  const seconds = useCheckSeconds(check, status === 'running')
  return (
    <span className="text-xs text-muted">
      {seconds !== undefined && <span className="tabular-nums">{formatDurationSeconds(seconds)} · </span>}
      <span className={CI_TONE_CLASSES[tone]}>{t(LABELS[status])}</span>
    </span>
  )
}

function useCheckSeconds({ startedAt, completedAt }: PrCheck, isRunning: boolean): number | undefined {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    // The timer exists only while the check runs, and is cleared when it ends or the component
    // unmounts.
    if (!isRunning) return undefined
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [isRunning])
  const [start, end] = [Date.parse(startedAt), isRunning ? now : Date.parse(completedAt)]
  // From 10:00:00 to 10:01:05.9 is 65 seconds. A date that can't be parsed gives NaN, which fails
  // the comparison below just as a negative span does, so no duration is shown.
  const seconds = Math.floor((end - start) / 1000)
  return seconds >= 0 ? seconds : undefined
}
