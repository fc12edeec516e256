/*
 * Draws cost or token values as a stretched SVG line chart, with HTML on top for the dots and the
 * tooltip. The values of all visible lines share one maximum, which sets the axis labels, the
 * lines and the dots alike. Undefined values are unknown and are kept apart from 0 throughout.
 * Pointer events store a hover position, from which the guide line, the larger dots and the
 * tooltip follow. Positions come from the helpers in chartLayout, so the layers stay aligned.
 */
import { type PointerEvent, useState } from 'react'
import { AgentProviderIcon } from '../../../agents/icon/AgentProviderIcon.tsx'
import { dayNumber } from '../../../contracts/records/usage/activityDays.ts'
import { t } from '../../../frame/text/t.ts'
import { formatStatsMoney, formatTokenCount } from '../../statistics/formatters.ts'
import { sum } from '../../statistics/sums.ts'
import {
  buildRuns,
  CHART_HEIGHT,
  CHART_TOOLTIP_WIDTH,
  CHART_WIDTH,
  type ChartHover,
  type ChartPoint,
  type ChartSeries,
  findHover,
  pointX,
  pointY,
  type Run,
} from './chartLayout.ts'
import { chartTitle } from './chartTitle.ts'
import { providerColor } from './providerColor.ts'

type Props = {
  points: readonly ChartPoint[]
  /** Draws one colored line for each series. Without any, draws one line for the total. */
  series?: readonly ChartSeries[]
  metric?: 'cost' | 'tokens'
  /** Describes the chart for screen readers. */
  title?: string
  currency: string
  locale: string
}

/** A line chart of the cost or tokens of each day or week. */
export function UsageLineChart({
  points,
  series = [],
  metric = 'cost',
  title = chartTitle(metric),
  currency,
  locale,
}: Props) {
  const [hover, setHover] = useState<ChartHover>()
  // Series alone aren't enough. If no point has a value by provider, the chart falls back to the
  // line of the total.
  const isSplit =
    series.length > 0 && points.some(({ byProvider = {} }) => Object.keys(byProvider).length > 0)
  // Keeps one entry for each point, undefined ones included, so that an index means the same day
  // in every line.
  const valuesOf = ({ key }: ChartSeries) => points.map(({ byProvider }) => byProvider?.[key])
  // In a split chart the scale follows the largest single provider value. Providers at 30 and 50
  // on one day give 50, although the tooltip shows a total of 80.
  const values = isSplit ? series.flatMap(valuesOf) : points.map(({ amount }) => amount)
  const known = values.filter((value) => value !== undefined)
  // Starting at 0 covers the empty list. If all known values are 0, the maximum is 0 and the axis
  // shows only its bottom label.
  const max = known.reduce((most, value) => Math.max(most, value), 0)
  const hasData = known.length > 0
  const format = (value: number) =>
    metric === 'tokens' ? formatTokenCount(value) : formatStatsMoney(value, currency, locale)
  const [firstDay, lastDay] = [points[0]?.day, points.at(-1)?.day]
  // A difference of exactly 366 days still leaves the year out.
  const spansYears =
    firstDay !== undefined && lastDay !== undefined && dayNumber(lastDay) - dayNumber(firstDay) > 366
  // Reads the day as midnight UTC, matching the UTC formatter, since a mix would show the day
  // before in zones west of UTC. Text that isn't a date is returned as it is, because format
  // throws on an invalid date.
  const formatDay = (day: string) => {
    const date = new Date(`${day}T00:00:00Z`)
    return Number.isNaN(date.valueOf()) ? day : chartDayFormat(locale, spansYears).format(date)
  }
  // The stored index can outlive a change of points. If it is now past the end, this is undefined
  // and the tooltip and guide line go away.
  const hovered = hover && hasData ? points[hover.index] : undefined

  // Handles both moving and pressing, so a tap also shows the values. It measures currentTarget,
  // the chart area, because the event may have started on a child element.
  function followPointer({ currentTarget, clientX, clientY }: PointerEvent<HTMLElement>): void {
    const { left, top, width, height } = currentTarget.getBoundingClientRect()
    // An area without width has no usable position, and without data there is nothing to point at.
    if (width <= 0 || !hasData) return
    const pointer = { x: clientX - left, y: clientY - top }
    const count = { points: points.length, lines: isSplit ? series.length : 1 }
    setHover(findHover(pointer, { width, height }, count))
  }

  return (
    <div className="grid grid-cols-[auto_1fr] gap-x-2 gap-y-1 font-mono text-2xs text-muted">
      <div aria-hidden className="flex flex-col items-end justify-between tabular-nums">
        {hasData && max > 0 && (
          <>
            <span>{format(max)}</span>
            <span>{format(max / 2)}</span>
          </>
        )}
        {hasData && <span className={max > 0 ? '' : 'mt-auto'}>{format(0)}</span>}
      </div>
      <div
        role="img"
        aria-label={title}
        className="relative min-h-44 touch-pan-y @min-[480px]:min-h-56"
        onPointerMove={followPointer}
        onPointerDown={followPointer}
        onPointerLeave={() => setHover(undefined)}
      >
        <div
          aria-hidden
          className="pointer-events-none absolute inset-y-1 inset-x-0 flex flex-col justify-between"
        >
          {[0, 1, 2].map((line) => (
            <span key={line} className="h-px bg-separator" />
          ))}
        </div>
        {hasData ? (
          <svg
            aria-hidden
            viewBox={`0 0 ${CHART_WIDTH} ${CHART_HEIGHT}`}
            preserveAspectRatio="none"
            className="absolute inset-0 size-full"
          >
            {isSplit ? (
              <SeriesLines series={series} valuesOf={valuesOf} max={max} />
            ) : (
              buildRuns(values, max).map(({ line }) => (
                <ChartLine
                  key={line}
                  path={line}
                  width={1.75}
                  color="color-mix(in oklab, var(--foreground) 80%, transparent)"
                />
              ))
            )}
            {hovered && (
              <line
                x1={pointX(hover!.index, points.length)}
                x2={pointX(hover!.index, points.length)}
                y1={4}
                y2={196}
                stroke="var(--muted)"
                strokeDasharray="2 2"
                vectorEffect="non-scaling-stroke"
              />
            )}
            <DayAreas points={points} />
          </svg>
        ) : (
          <p className="absolute inset-0 flex items-center justify-center font-sans text-sm">
            {t('No data to show')}
          </p>
        )}
        {hasData && (
          <Dots
            points={points}
            series={isSplit ? series : []}
            max={max}
            hoveredIndex={hovered && hover!.index}
          />
        )}
        {hovered && (
          <div
            className="quorvane-floating-chrome pointer-events-none absolute z-10 min-w-41 space-y-1 rounded-md p-2 font-sans text-xs text-foreground"
            style={{ left: hover!.left, top: hover!.top, maxWidth: CHART_TOOLTIP_WIDTH }}
          >
            <p className="text-muted">{formatDay(hovered.day)}</p>
            {isSplit &&
              series.map(({ key, label }) => {
                const value = hovered.byProvider?.[key]
                // An unknown value gets no row. A value of 0 does get one.
                if (value === undefined) return null
                return (
                  <p key={key} className="flex items-center gap-1.5">
                    <span
                      className="size-1.5 shrink-0 rounded-full"
                      style={{ backgroundColor: providerColor(key) }}
                    />
                    <AgentProviderIcon kind={key} fallbackLabel={label} className="size-3.5" />
                    <span className="min-w-0 flex-1 truncate">{label}</span>
                    <span className="tabular-nums">{format(value)}</span>
                  </p>
                )
              })}
            <p
              className={`flex justify-between gap-3 font-medium ${isSplit ? 'border-t border-separator pt-1' : ''}`}
            >
              <span>{t('Total')}</span>
              <span className="tabular-nums">
                {hovered.amount === undefined ? t('Not available') : format(hovered.amount)}
              </span>
            </p>
          </div>
        )}
      </div>
      <span />
      <div className={`flex ${points.length === 1 ? 'justify-center' : 'justify-between'}`}>
        {points[0] && <span>{formatDay(points[0].day)}</span>}
        {points.length > 2 && (
          <span className="hidden @min-[480px]:inline">
            {formatDay(points[Math.floor(points.length / 2)]!.day)}
          </span>
        )}
        {points.length > 1 && <span>{formatDay(points.at(-1)!.day)}</span>}
      </div>
    </div>
  )
}

type SeriesProps = {
  series: readonly ChartSeries[]
  valuesOf: (series: ChartSeries) => (number | undefined)[]
  /**
   * The maximum over all series, not just one. With separate maxima the heights of the lines
   * couldn't be compared.
   */
  max: number
}

/** Draws the largest series first, so that it doesn't cover the others. */
function SeriesLines({ series, valuesOf, max }: SeriesProps) {
  const lines = series
    .map((each) => {
      const values = valuesOf(each)
      // Unknown values count as 0 for the order only. The runs are built from the original values,
      // so the gaps stay.
      const total = sum(values.map((value) => value ?? 0))
      return { key: each.key, color: providerColor(each.key), total, runs: buildRuns(values, max) }
    })
    .sort((a, b) => b.total - a.total)
  // A series can have several runs, so the key joins the series key with the index of the run.
  const eachRun = (draw: (run: Run, color: string, key: string) => React.ReactNode) =>
    lines.flatMap(({ key, color, runs }) => runs.map((run, index) => draw(run, color, `${key} ${index}`)))
  // All areas come before all lines, so no fill lies on top of a line. A run without an area still
  // gets its line.
  return (
    <>
      {eachRun(({ area }, color, key) => area && <path key={key} d={area} fill={color} opacity={0.12} />)}
      {eachRun(({ line }, color, key) => (
        <ChartLine key={key} path={line} width={2} color={color} />
      ))}
    </>
  )
}

/**
 * The SVG is stretched to its box without keeping proportions. The non-scaling stroke keeps the
 * line equally thick in both directions.
 */
function ChartLine({ path, width, color }: { path: string; width: number; color: string }) {
  return (
    <path
      d={path}
      fill="none"
      stroke={color}
      strokeWidth={width}
      strokeLinecap="round"
      strokeLinejoin="round"
      vectorEffect="non-scaling-stroke"
    />
  )
}

/** Makes the whole height of each day a hover target for its value. */
function DayAreas({ points }: { points: readonly ChartPoint[] }) {
  return points.map(({ day, label }, index) => {
    // Gives the left edge of the area at this index, halfway between neighboring points. For
    // points at 100, 200 and 300 the edges are 0, 150, 250 and the chart width. The outer areas
    // thus reach the sides, and a single point gets the full width.
    const border = (at: number) =>
      at <= 0
        ? 0
        : at >= points.length
          ? CHART_WIDTH
          : (pointX(at - 1, points.length) + pointX(at, points.length)) / 2
    // The right edge is the left edge of the next area, so there are no gaps or overlaps between
    // days.
    const [left, right] = [border(index), border(index + 1)]
    return (
      <g key={day}>
        <title>{label}</title>
        <rect x={left} y={0} width={right - left} height={CHART_HEIGHT} fill="transparent" />
      </g>
    )
  })
}

type DotsProps = {
  points: readonly ChartPoint[]
  series: readonly ChartSeries[]
  /**
   * Has to be the maximum used for the lines, or the dots drift off them.
   */
  max: number
  hoveredIndex: number | undefined
}

/** Draws the points as HTML elements, because circles inside the stretched SVG would become ellipses. */
function Dots({ points, series, max, hoveredIndex }: DotsProps) {
  // Converts chart units to percentages, so a dot in the middle of the chart width lands at 50%
  // whatever the real size. The radius stays in pixels, and the translate class centers the dot on
  // its point.
  const dot = (key: string, index: number, value: number, radius: number, color: string) => (
    <span
      key={key}
      aria-hidden
      className="pointer-events-none absolute -translate-1/2 rounded-full"
      style={{
        left: `${(pointX(index, points.length) / CHART_WIDTH) * 100}%`,
        top: `${(pointY(value, max) / CHART_HEIGHT) * 100}%`,
        width: 2 * radius,
        height: 2 * radius,
        backgroundColor: color,
      }}
    />
  )
  if (series.length === 0) {
    // Beyond 90 points the dots shrink from 5 to 3 pixels across, so that they crowd the line
    // less.
    const usual = points.length > 90 ? 1.5 : 2.5
    return points.map(
      ({ day, amount }, index) =>
        amount !== undefined &&
        dot(day, index, amount, index === hoveredIndex ? 3.5 : usual, 'var(--foreground)'),
    )
  }
  // With several lines, dots appear only where the line alone isn't enough: at hovered points and
  // at values without neighbors.
  return series.flatMap(({ key }) =>
    points.map(({ day, byProvider }, index) => {
      const value = byProvider?.[key]
      // Past either end the neighbor is undefined too, so a first point with an unknown second one
      // counts as alone. Such a value has no line segment to a neighbor, and the dot marks it.
      const isAlone = [points[index - 1], points[index + 1]].every(
        (near) => near?.byProvider?.[key] === undefined,
      )
      const isHovered = index === hoveredIndex
      if (value === undefined || !(isAlone || isHovered)) return null
      return dot(`${key} ${day}`, index, value, isHovered ? 3.5 : 2.5, providerColor(key))
    }),
  )
}

/**
 * Shared by all charts, because creating a formatter is slow compared with using one. It holds at
 * most two entries for each locale, with and without the year.
 */
const dayFormats = new Map<string, Intl.DateTimeFormat>()

/** Formats a calendar day without shifting it to the reader's time zone. */
function chartDayFormat(locale: string, withYear: boolean): Intl.DateTimeFormat {
  const key = `${locale} ${withYear}`
  let format = dayFormats.get(key)
  if (!format) {
    const parts = { month: 'short', day: 'numeric', timeZone: 'UTC' } as const
    format = new Intl.DateTimeFormat(locale, withYear ? { ...parts, year: 'numeric' } : parts)
    dayFormats.set(key, format)
  }
  return format
}
