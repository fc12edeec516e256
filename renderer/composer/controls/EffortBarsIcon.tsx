/** The horizontal center and the top of each bar, for icons with one to five bars. */
const BARS: readonly (readonly (readonly [x: number, top: number])[])[] = [
  [[12, 8]],
  [
    [8, 14],
    [16, 6],
  ],
  [
    [6, 16],
    [12, 10],
    [18, 4],
  ],
  [
    [5, 16],
    [9.5, 12],
    [14, 8],
    [18.5, 4],
  ],
  [
    [3.5, 17],
    [7.25, 14],
    [11, 10],
    [14.75, 6],
    [18.5, 3],
  ],
]

type Props = { effort: string; efforts: readonly string[]; className?: string }

/**
 * All bars end at the same baseline. Those that aren't lit stay faintly visible, so the icon also
 * shows how many levels there are.
 */
export function EffortBarsIcon({ effort, efforts, className = 'size-4' }: Props) {
  const { bars, lit } = effortBars(effort, efforts)
  return (
    <svg
      aria-hidden
      viewBox="0 0 24 24"
      stroke="currentColor"
      strokeWidth={2.5}
      strokeLinecap="round"
      className={className}
    >
      {BARS[bars - 1]?.map(([x, top], index) => (
        <line key={x} x1={x} x2={x} y1={top} y2={20} opacity={index < lit ? 1 : 0.2} />
      ))}
    </svg>
  )
}

/**
 * 'none' gets no bar of its own. With none, low, medium and high, there are 3 bars, and medium has
 * position 1 of span 2, so 2 are lit.
 */
export function effortBars(effort: string, efforts: readonly string[]): { bars: number; lit: number } {
  const offset = efforts.includes('none') ? 1 : 0
  const bars = Math.min(Math.max(efforts.length - offset, 1), BARS.length)
  // An unknown effort looks like 'none': all bars are dim.
  if (effort === 'none' || !efforts.includes(effort)) return { bars, lit: 0 }
  const position = Math.max(efforts.indexOf(effort) - offset, 0)
  // At least 1, so that a single effort doesn't divide by zero.
  const span = Math.max(efforts.length - 1 - offset, 1)
  // Scales when efforts outnumber bars: the fourth of seven lights round(3 / 6 * 4) + 1 = 3 of 5.
  return { bars, lit: Math.min(Math.round((position / span) * (bars - 1)) + 1, bars) }
}
