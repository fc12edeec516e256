/**
 * Draws bar and line charts as SVG from values that are already evaluated, where null stands for a
 * missing one. Both plots get a share between 0 and 1 from `rangeOf` and turn it into pixels. They
 * don't keep the highlighted point: `onHover` reports the label under the pointer, or undefined
 * when the pointer leaves, and the parent passes the choice back as `point`. A series carries its
 * own `index` for its color, so the color doesn't depend on which other series are in the list.
 */
export type PlottedSeries = { index: number; label: string; values: (number | null)[] }

type PlotProps = {
  /** In pixels, so that text keeps its size in a narrow plot. */
  width: number
  label: string
  labels: string[]
  series: PlottedSeries[]
  point: number
  /**
   * Also gets null, for a missing value, while `formatTick` gets only numbers from the scale.
   */
  format: (value: number | null) => string
  formatTick: (value: number) => string
  onHover: (point: number | undefined) => void
}

export const seriesColor = (index: number): string => `var(--visual-series-${index})`

const PLOT = 'block w-full fill-muted text-[12px] tabular-nums'

/** Returns the range of the values. It always includes zero, so that lengths can be compared. */
function rangeOf(series: PlottedSeries[]) {
  const values = series.flatMap((each) => each.values).filter((value) => value !== null)
  // Zero is among the candidates, so `low` is never positive and `high` never negative. Values of
  // -4 and 6 put zero at a share of 0.4.
  const low = Math.min(0, ...values)
  // If there are no values or only zeros, `high` becomes 1, because `share` would otherwise divide
  // zero by zero. If all values are negative, it stays 0 and zero lies at the far end of the
  // scale.
  const high = Math.max(0, ...values) || (low === 0 ? 1 : 0)
  return { low, high, share: (value: number) => (value - low) / (high - low) }
}

export function BarPlot({ width, label, labels, series, point, format, formatTick, onHover }: PlotProps) {
  const { low, high, share } = rangeOf(series)
  // A series takes 25 pixels and a band has 14 to spare, but is never below 44: one series gives
  // 44, two give 64.
  const band = Math.max(44, series.length * 25 + 14)
  const height = labels.length * band + 28
  const longest = Math.max(...labels.map(({ length }) => length))
  // Estimates 8 pixels per character and stops at a quarter of the plot. At a width of 600, ten
  // characters get 88 pixels, while forty would need 328 and get 150, so `PlotLabel` truncates
  // them.
  const labelWidth = Math.min(longest * 8 + 8, width * 0.25)
  // The scale ends 96 pixels before the right edge whatever the label width, which leaves a column
  // for the values written there.
  const x = (value: number) => labelWidth + 24 + share(value) * (width - labelWidth - 120)
  return (
    <svg
      role="img"
      aria-label={label}
      viewBox={`0 0 ${width} ${height}`}
      className={PLOT}
      onPointerLeave={() => onHover(undefined)}
    >
      {labels.map((name, at) => (
        <g key={at} transform={`translate(0 ${at * band})`} onPointerEnter={() => onHover(at)}>
          <rect
            width={width}
            height={band}
            rx={6}
            className={at === point ? 'fill-foreground/5' : 'fill-transparent'}
          />
          <PlotLabel text={name} x={12} y={band / 2} width={labelWidth} className="text-foreground" />
          {series.map(({ index, label: seriesLabel, values }, row) => {
            const value = values[at] ?? null
            // Centers the rows in the band. With one series, the bar starts at (44 - 25) / 2 + 4 =
            // 13.5 and is 17 high, so its middle is at 22, half the band.
            const y = (band - series.length * 25) / 2 + row * 25 + 4
            // A negative value's bar starts at the value and ends at zero, because a rectangle
            // can't have a negative width. A missing value has no bar, but its text still shows.
            return (
              <g key={index}>
                <title>{`${name} · ${seriesLabel}: ${format(value)}`}</title>
                {value !== null && (
                  <rect
                    x={Math.min(x(0), x(value))}
                    y={y}
                    width={Math.abs(x(value) - x(0))}
                    height={17}
                    rx={4}
                    fill={seriesColor(index)}
                    opacity={0.85}
                  />
                )}
                <text x={width - 12} y={y + 13} textAnchor="end" className="fill-foreground">
                  {format(value)}
                </text>
              </g>
            )
          })}
        </g>
      ))}
      <line x1={x(0)} x2={x(0)} y2={height - 24} className="stroke-border" />
      <text x={x(low)} y={height - 8}>
        {formatTick(low)}
      </text>
      <text x={x(high)} y={height - 8} textAnchor="end">
        {formatTick(high)}
      </text>
    </svg>
  )
}

export function LinePlot({ width, label, labels, series, point, format, formatTick, onHover }: PlotProps) {
  const { low, high, share } = rangeOf(series)
  const last = labels.length - 1
  // With a single label, `last` is 0, and the maximum avoids a division by zero. Otherwise the
  // points run from 65 to `width - 45`: five labels at a width of 510 are 100 apart.
  const gap = (width - 110) / Math.max(last, 1)
  const x = (at: number) => (last === 0 ? width / 2 : 65 + at * gap)
  // SVG counts downwards, so `low` lies at 195 and `high` at 20.
  const y = (value: number) => 195 - share(value) * 175
  // Up to eight labels are all shown and must fit between their neighbors. With more, only the
  // first and last are, so they can take the full 90.
  const labelWidth = labels.length <= 8 ? Math.min(90, gap - 8) : 90
  // A line ends before a missing value, and starts again after it.
  const pathOf = (values: (number | null)[]) =>
    values
      .map((value, at) =>
        value === null ? '' : `${(values[at - 1] ?? null) === null ? 'M' : 'L'}${x(at)} ${y(value)}`,
      )
      .join('')
  // The drawing order matters. A label's transparent band comes after the lines and catches the
  // pointer over its whole `gap`, and the circles come after their band, so that their titles can
  // still be reached.
  return (
    <svg
      role="img"
      aria-label={label}
      viewBox={`0 0 ${width} 228`}
      className={PLOT}
      onPointerLeave={() => onHover(undefined)}
    >
      {[low, (low + high) / 2, high].map((tick) => (
        <g key={tick}>
          <line x1={65} x2={width - 45} y1={y(tick)} y2={y(tick)} className="stroke-border" />
          <text x={56} y={y(tick) + 4} textAnchor="end">
            {formatTick(tick)}
          </text>
        </g>
      ))}
      <line x1={x(point)} x2={x(point)} y1={10} y2={203} strokeDasharray="3 4" className="stroke-muted" />
      {series.map(({ index, values }) => (
        <path
          key={index}
          d={pathOf(values)}
          fill="none"
          stroke={seriesColor(index)}
          strokeWidth={2.5}
          strokeLinejoin="round"
          strokeDasharray={index > 0 ? `${3 * index + 2} ${index + 2}` : undefined}
        />
      ))}
      {labels.map((name, at) => (
        <g key={at} onPointerEnter={() => onHover(at)}>
          <rect x={x(at) - gap / 2} width={gap} height={203} fill="transparent" />
          {series.map(({ index, label: seriesLabel, values }) =>
            values[at] === null ? null : (
              <circle
                key={index}
                cx={x(at)}
                cy={y(values[at]!)}
                r={at === point ? 5 : 3.5}
                fill={seriesColor(index)}
              >
                <title>{`${name} · ${seriesLabel}: ${format(values[at]!)}`}</title>
              </circle>
            ),
          )}
          {(labels.length <= 8 || at === 0 || at === last) && (
            <PlotLabel
              text={name}
              x={x(at) - labelWidth / 2}
              y={216}
              width={labelWidth}
              className="text-center text-muted"
            />
          )}
        </g>
      ))}
    </svg>
  )
}

/**
 * A label in a chart. Rendered as HTML instead of SVG, because HTML can truncate text to a width. `y` is the
 * label's middle.
 */
function PlotLabel({
  text,
  x,
  y,
  width,
  className,
}: {
  text: string
  x: number
  y: number
  width: number
  className: string
}) {
  // The box is 20 high and starts 10 above `y`, which keeps the text centered there. The title
  // holds the full text if it is truncated.
  return (
    <foreignObject x={x} y={y - 10} width={width} height={20}>
      <div title={text} className={`truncate leading-[20px] ${className}`}>
        {text}
      </div>
    </foreignObject>
  )
}
