/*
 * Draws a square for each cell, colored by its intensity, and a legend that uses the same color
 * function. A period of up to 30 days becomes a single row. A longer one goes through
 * buildHeatmapColumns into a scrollable grid of weeks with the names of months above. The skeleton
 * imitates these layouts from the chosen period alone, without any cells.
 */
import { useLayoutEffect, useMemo, useRef } from 'react'
import type { HeatmapCell, StatsHeatmap } from '../../../contracts/records/usage/profile.ts'
import { msg, t } from '../../../frame/text/t.ts'
import { useActiveLocale } from '../../../frame/text/useActiveLocale.ts'
import { formatDayLabel, formatTokenCount } from '../../statistics/formatters.ts'
import type { StatsWindow } from '../loading/useProfileStats.ts'
import { Skeleton } from '../Skeleton.tsx'
import { buildHeatmapColumns } from './heatmapColumns.ts'

const LEVELS = [0, 1, 2, 3, 4] as const
/**
 * How much of the foreground color is mixed with transparency, in percent. The lowest level keeps
 * 8%, so that its squares remain visible and the row or grid has no holes. Level 4 is missing
 * because it uses the plain color.
 */
const LEVEL_PERCENT = { 0: 8, 1: 32, 2: 55, 3: 78 } as const

export function heatmapLevelColor(level: HeatmapCell['intensity']): string {
  // After this return the level can only be 0 to 3, so the lookup needs no fallback. A further
  // level would need an entry in LEVEL_PERCENT, and one in LEVELS to appear in the legend.
  if (level === 4) return 'var(--foreground)'
  return `color-mix(in oklab, var(--foreground) ${LEVEL_PERCENT[level]}%, transparent)`
}

/** Up to this many days are shown in a single row. A longer period is shown as a grid of weeks. */
const LONGEST_ROW = 30

export function ActivityHeatmap({ heatmap }: { heatmap: StatsHeatmap }) {
  return (
    <div className="flex min-w-0 flex-col gap-2">
      {heatmap.windowDays <= LONGEST_ROW ? <DayRow heatmap={heatmap} /> : <WeekGrid heatmap={heatmap} />}
      <HeatmapLegend />
    </div>
  )
}

/**
 * The squares share the width only up to a maximum size and are aligned to the end, so seven days
 * give a short row and not seven large squares.
 */
function DayRow({ heatmap: { cells, metric } }: { heatmap: StatsHeatmap }) {
  return (
    <div className="flex justify-end gap-[3px]">
      {cells.map((cell) => (
        <span key={cell.day} className="aspect-square max-w-3 flex-1">
          <DaySquare cell={cell} metric={metric} />
        </span>
      ))}
    </div>
  )
}

function WeekGrid({ heatmap: { cells, metric } }: { heatmap: StatsHeatmap }) {
  const locale = useActiveLocale()
  const scroller = useRef<HTMLDivElement>(null)
  // This is memoized for more than speed. The effect below scrolls whenever columns is a new
  // array, so without useMemo any rerender would take the user back to the newest weeks.
  const { columns, monthLabels } = useMemo(
    () => buildHeatmapColumns(cells, shortMonthNames(locale)),
    [cells, locale],
  )
  // Several years don't fit at a readable size, so start at the newest weeks. The user can scroll to the
  // others.
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so the oldest weeks don't flash up first.
    const area = scroller.current
    // The browser limits scrollLeft to the largest possible offset, so the full scrollWidth is
    // enough to reach the end.
    if (area) area.scrollLeft = area.scrollWidth
  }, [columns])
  return (
    <div
      ref={scroller}
      role="group"
      aria-label={t('Days')}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- keyboard users can scroll it
      tabIndex={0}
      className="profile-heatmap overflow-x-auto overflow-y-hidden outline-focus focus-visible:outline-2"
    >
      <div className="flex w-full min-w-max gap-0.5 @min-[760px]:gap-[3px]">
        {columns.map((column, index) => (
          <div
            key={index}
            className="flex max-w-4 min-w-2 flex-1 flex-col first:ml-auto gap-0.5 @min-[760px]:gap-[3px]"
          >
            <span className="h-4 w-0 text-2xs whitespace-nowrap text-muted">{monthLabels[index] ?? ' '}</span>
            {column.map((cell, day) => (
              <span key={day} className="aspect-square">
                {cell && <DaySquare cell={cell} metric={metric} />}
              </span>
            ))}
          </div>
        ))}
      </div>
    </div>
  )
}

function DaySquare({ cell, metric }: { cell: HeatmapCell; metric: StatsHeatmap['metric'] }) {
  const { day, count, intensity } = cell
  const when = formatDayLabel(day)
  // The prompt message gets the raw number, because the plural rule needs it: 1 gives "1 prompt"
  // and 0 gives "0 prompts". Token counts are formatted first, so their message has no plural
  // forms.
  const title =
    metric === 'tokens'
      ? t('{count} tokens on {when}', { count: formatTokenCount(count), when })
      : t('{count, plural, one {# prompt} other {# prompts}} on {when}', { count, when })
  return (
    <span
      title={title}
      className="block size-full rounded-xs"
      style={{ backgroundColor: heatmapLevelColor(intensity) }}
    />
  )
}

export function HeatmapLegend() {
  return (
    <div className="flex items-center justify-end gap-1 text-[0.625rem] text-muted">
      {t('Less')}
      {LEVELS.map((level) => (
        <span
          key={level}
          className="size-2.5 rounded-xs"
          style={{ backgroundColor: heatmapLevelColor(level) }}
        />
      ))}
      {t(msg('More', 'end of a scale'))}
    </div>
  )
}

export function ActivityHeatmapSkeleton({ window }: { window: StatsWindow }) {
  // 0 stands for the grid, since all time has no fixed number of days. 7 and 30 both lie within
  // LONGEST_ROW, so those skeletons have the same squares as the row that replaces them.
  const days = { '7d': 7, '30d': 30, all: 0 }[window]
  return (
    <div className="flex flex-col gap-2">
      {days > 0 ? (
        <div className="flex justify-end gap-[3px]">
          {Array.from({ length: days }, (_, day) => (
            <Skeleton key={day} className="aspect-square max-w-3 flex-1" />
          ))}
        </div>
      ) : (
        <>
          <div className="flex justify-between">
            {Array.from({ length: 12 }, (_, month) => (
              <Skeleton key={month} className="h-2.5 w-6" />
            ))}
          </div>
          <Skeleton className="h-22 w-full @min-[640px]:h-24" />
        </>
      )}
      <Skeleton className="h-2.5 w-24 self-end" />
    </div>
  )
}

function shortMonthNames(locale: string): string[] {
  // The formatter must use UTC like the dates below. In a time zone west of Greenwich, midnight
  // UTC on 1 January is still 31 December, so the list would start with December.
  const format = new Intl.DateTimeFormat(locale, { month: 'short', timeZone: 'UTC' })
  // Index 0 is January, which is how buildHeatmapColumns looks up the names. The year is
  // arbitrary, because only the month is formatted.
  return Array.from({ length: 12 }, (_, month) => format.format(Date.UTC(2000, month, 1)))
}
