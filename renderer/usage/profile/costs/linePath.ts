/**
 * Turns points into the path of a smooth SVG curve. `monotoneSlopes` chooses a slope for each
 * point, and `smoothLinePath` places the control points a third of the way along each segment on
 * those slopes. Points are expected in order of increasing x.
 */
export type PlotPoint = { x: number; y: number }

const fixed = (...values: number[]) => values.map((value) => value.toFixed(2)).join()

/** Returns a smooth curve through all points that never overshoots them (Fritsch–Carlson interpolation). */
export function smoothLinePath(points: readonly PlotPoint[]): string {
  const [first, ...others] = points
  if (!first) return ''
  const slopes = monotoneSlopes(points)
  let path = `M${fixed(first.x, first.y)}`
  let from = first
  others.forEach((to, index) => {
    const third = (to.x - from.x) / 3
    const controls = [
      fixed(from.x + third, from.y + slopes[index]! * third),
      fixed(to.x - third, to.y - slopes[index + 1]! * third),
    ]
    path += ` C${controls.join(' ')} ${fixed(to.x, to.y)}`
    from = to
  })
  return path
}

function monotoneSlopes(points: readonly PlotPoint[]): number[] {
  const secants = points.slice(1).map(({ x, y }, index) => {
    const before = points[index]!
    return x === before.x ? 0 : (y - before.y) / (x - before.x)
  })
  const slopes = points.map((_, index) => {
    const [before, after] = [secants[index - 1], secants[index]]
    if (before === undefined || after === undefined) return before ?? after ?? 0
    // A peak or a valley gets a flat slope, otherwise the curve would rise above or fall below it.
    return before * after <= 0 ? 0 : (before + after) / 2
  })
  secants.forEach((secant, index) => {
    if (secant === 0) {
      slopes[index] = slopes[index + 1] = 0
      return
    }
    // Limits steep slopes. Secants of 1 and 9 give the slopes 1, 5 and 9. In the first segment the
    // length is about 5.1, so 1 and 5 shrink to about 0.59 and 2.94.
    const length = Math.hypot(slopes[index]! / secant, slopes[index + 1]! / secant)
    if (length <= 3) return
    slopes[index]! *= 3 / length
    slopes[index + 1]! *= 3 / length
  })
  return slopes
}
