import { useLayoutEffect, useRef, type ReactNode } from 'react'
import { useShimmerRef } from '../../agents/icon/useAnimationClock.ts'
import { formatDurationSeconds } from '../../frame/controls/formatDurationSeconds.ts'
import { t } from '../../frame/text/t.ts'
import { useActiveLocale } from '../../frame/text/useActiveLocale.ts'
import { LINE } from './RowLine.tsx'
import { ShimmerLabel } from './ShimmerLabel.tsx'

/** `startedAt` and `endedAt` are in milliseconds since 1970. */
export type TurnTiming = { startedAt: number; endedAt: number | null; waitedMs?: number | undefined }

export function LiveStatusRow({ children }: { children?: ReactNode }) {
  return (
    <div className="mx-auto w-full max-w-conversation px-[16px]">
      <div className={`${LINE} tabular-nums`}>{children}</div>
    </div>
  )
}

type StatusProps = { turn: TurnTiming; isPaused?: boolean; isWaitingForBackground?: boolean }

export function TurnStatusText({ turn, isPaused = false, isWaitingForBackground = false }: StatusProps) {
  if (isWaitingForBackground) return <ShimmerLabel isRunning>{t('Waiting for background work')}</ShimmerLabel>
  return <TurnTimer turn={turn} isPaused={isPaused} />
}

export function TurnTimer({ turn, isPaused }: { turn: TurnTiming; isPaused: boolean }) {
  const { endedAt, waitedMs = 0 } = turn
  const startedAt = turn.startedAt + waitedMs
  if (endedAt === null) return <RunningTurnTimer key={startedAt} startedAt={startedAt} isPaused={isPaused} />
  return <span aria-live="polite">{elapsedText({ ...turn, endedAt })}</span>
}

/** Returns undefined for a turn of less than a second. */
export function elapsedText(
  turn: TurnTiming & { endedAt: number; wasStopped?: true | undefined },
): string | undefined {
  const seconds = Math.floor((turn.endedAt - turn.startedAt - (turn.waitedMs ?? 0)) / 1000)
  if (seconds < 1) return undefined
  const duration = formatDurationSeconds(seconds)
  return turn.wasStopped
    ? t('Stopped after {duration}', { duration })
    : t('Worked for {duration}', { duration })
}

/**
 * Shows how long the agent has been working. Updates its text every second without rendering. Time spent
 * waiting for the user doesn't count. The text then says so, because a clock that stands still would look as
 * if the agent had stopped.
 */
function RunningTurnTimer({ startedAt, isPaused }: { startedAt: number; isPaused: boolean }) {
  const label = useShimmerRef(!isPaused)
  const pausedMs = useRef(0)
  const locale = useActiveLocale()
  useLayoutEffect(() => {
    function write(): void {
      const seconds = Math.floor((Date.now() - startedAt - pausedMs.current) / 1000)
      const working = () =>
        seconds < 1 ? t('Working…') : t('Working for {elapsed}', { elapsed: formatDurationSeconds(seconds) })
      const text = isPaused ? t('Waiting for your answer') : working()
      if (label.current) label.current.textContent = text
    }
    write()
    if (isPaused) {
      const pausedSince = Date.now()
      return () => void (pausedMs.current += Date.now() - pausedSince)
    }
    const timer = setInterval(write, 1000)
    return () => clearInterval(timer)
  }, [startedAt, isPaused, label, locale])
  return <span ref={label} role="timer" className={isPaused ? '' : 'quorvane-shimmer'} />
}
