/*
 * Draws a labelled bar for each usage window, with its figures above and a pace line below. One
 * clock reading is handed down to every row, where it yields both the time to the reset and the
 * pace. The pace then feeds the bar's projection and the text line. A window with a breakdown has
 * its label and bar wrapped in a trigger that opens the parts in a tooltip.
 */
import { useState } from 'react'
import { memo } from '../../frame/text/memo.ts'
import type { UsageWindow } from '../../contracts/records/usage/usageSnapshot.ts'
import { handleActivationKey } from '../../frame/controls/handleActivationKey.ts'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'
import { clamp } from '../../frame/util/clamp.ts'
import { useUsageClock } from '../reads/useUsageClock.ts'
import {
  formatTimeToReset,
  formatUsageAmount,
  formatUsageWindowValue,
  usageToneColor,
  usageWindowLabel,
} from '../usageFormat.ts'
import { computeUsagePace, describeUsagePace, type UsagePace } from '../usagePace.ts'
import { UsageBreakdown } from './UsageBreakdown.tsx'
import { UsagePaceLine } from './UsagePaceLine.tsx'

type Props = {
  windows: readonly UsageWindow[]
  className?: string
  showReset?: boolean
  showPace?: boolean
}

/** Shows each limit of an account: the used share, the time until the reset and the projected usage. */
export const UsageWindowBars = memo(function UsageWindowBars(props: Props) {
  const { windows, className = '', showReset = true, showPace = true } = props
  // Read once here rather than in each row, so all rows count from the same moment.
  const now = useUsageClock()
  return (
    <div className={`flex flex-col gap-3 ${className}`}>
      {windows.map((window) => (
        <UsageWindowBar key={window.id} window={window} now={now} showReset={showReset} showPace={showPace} />
      ))}
    </div>
  )
})

type BarProps = { window: UsageWindow; now: number; showReset: boolean; showPace: boolean }

function UsageWindowBar({ window, now, showReset, showPace }: BarProps) {
  const { resetsAt, usedPercent, breakdown = [] } = window
  const label = usageWindowLabel(window)
  // Computed even when showPace is false, because the bar below still draws the projection from
  // it.
  const pace = computeUsagePace(window, now)
  // A hidden or empty detail stays in the array as a falsy value and is filtered out before
  // joining, so no separator is left without text.
  const details = [showReset && formatTimeToReset(resetsAt, now), formatUsageAmount(window)]
  const hasBreakdown = breakdown.length > 0
  // Built once and then either wrapped in the trigger or shown bare, so both cases look the same
  // apart from the underlined label.
  const meter = (
    <>
      <div className="flex items-baseline justify-between gap-3 text-xs">
        <span
          className={`truncate text-muted ${hasBreakdown ? 'underline decoration-dotted underline-offset-2 group-hover:text-foreground' : ''}`}
        >
          {label}
        </span>
        <span className="shrink-0 tabular-nums">
          {[...details, formatUsageWindowValue(window)].filter(Boolean).join(' · ')}
        </span>
      </div>
      <UsageBar label={label} usedPercent={usedPercent} projection={pace} />
    </>
  )
  // The pace line stays outside the trigger, so it is not part of what opens the breakdown. It
  // also needs resetsAt, since its text is worked out against the reset time.
  return (
    <div className="flex flex-col gap-1">
      {hasBreakdown ? (
        <BreakdownTrigger label={label} window={window}>
          {meter}
        </BreakdownTrigger>
      ) : (
        meter
      )}
      {showPace && pace && resetsAt !== undefined && (
        <UsagePaceLine pace={describeUsagePace(pace, resetsAt, now)} className="text-2xs" />
      )}
    </div>
  )
}

function BreakdownTrigger(props: { label: string; window: UsageWindow; children: React.ReactNode }) {
  const { label, window, children } = props
  // The open state is held here because two sources change it: the tooltip through onOpenChange,
  // and a click or activation key through toggle.
  const [isOpen, setOpen] = useState(false)
  const toggle = () => setOpen(!isOpen)
  // With shouldCloseOnPress off, a press is left to toggle alone. If the tooltip also closed
  // itself on press, toggle could find it closed and open it again.
  return (
    <Tooltip
      isOpen={isOpen}
      onOpenChange={setOpen}
      shouldCloseOnPress={false}
      delay={150}
      offset={8}
      className="w-72 max-w-[calc(100vw-2rem)]"
      content={<UsageBreakdown label={label} window={window} breakdown={window.breakdown ?? []} />}
    >
      <div
        role="group"
        tabIndex={0}
        aria-label={label}
        className="group flex flex-col gap-1 rounded-sm ring-focus outline-none focus-visible:ring-2"
        onClick={toggle}
        onKeyDown={(event) => handleActivationKey(event, toggle)}
      >
        {children}
      </div>
    </Tooltip>
  )
}

type UsageBarProps = { label: string; usedPercent: number; projection?: UsagePace | undefined }

/**
 * Mixes the color with transparency, so a lower percent gives a fainter result over the track.
 */
const soft = (color: string, percent: number) => `color-mix(in oklab, ${color} ${percent}%, transparent)`
const percentBounds = { min: 0, max: 100 }

/** A bar for one limit. The faint part and the mark show the projected usage at the time of the reset. */
export function UsageBar({ label, usedPercent, projection }: UsageBarProps) {
  // Clamped because it serves as a CSS width and as aria-valuenow, which must stay between 0 and
  // 100. The fill color still uses the raw percent.
  const used = clamp(usedPercent, percentBounds)
  // Without a projection this is 0, which can never exceed `used`, so neither the faint part nor
  // the mark is drawn.
  const projected = Math.min(100, projection?.projectedPercent ?? 0)
  // Uses the uncapped projection, so a projected 130% is colored as 130 although it is drawn only
  // up to 100.
  const tone = usageToneColor(projection?.projectedPercent)
  // Gaps of half a percent or less are skipped. With 40 used and 70 projected, the faint part
  // starts at 40% and is 30% wide, and the mark sits at 70% if the limit lasts to the reset. From
  // 99.5 on the mark is left out, as it would fall on the bar's end.
  const hasProjection = projected - used > 0.5
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={used}
      className="relative h-1 w-full overflow-hidden rounded-full bg-separator"
    >
      {hasProjection && (
        <span
          className="absolute inset-y-0"
          style={{ left: `${used}%`, width: `${projected - used}%`, background: soft(tone, 12) }}
        />
      )}
      <span
        className="absolute inset-y-0 left-0 rounded-full"
        style={{ width: `${used}%`, background: usageToneColor(usedPercent) }}
      />
      {hasProjection && projection?.lastsToReset && projected < 99.5 && (
        <span
          className="absolute inset-y-0 w-px -translate-x-1/2"
          style={{ left: `${projected}%`, background: soft(tone, 55) }}
        />
      )}
    </div>
  )
}
