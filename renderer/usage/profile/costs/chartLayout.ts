/*
 * Converts values to positions in a chart and pointer positions back to points. `pointX` and
 * `pointY` place each value inside a margin, `buildRuns` joins neighbouring values into SVG paths,
 * and `findHover` works in the pointer's own units with the size it is given, not in chart units.
 */
import { clamp } from '../../../frame/util/clamp.ts'
import { type PlotPoint, smoothLinePath } from './linePath.ts'

/* The layout of a chart. It uses its own units, and the SVG is stretched to the available space. */

export const CHART_WIDTH = 600
export const CHART_HEIGHT = 200
const EDGE = 4
const FLOOR = CHART_HEIGHT - EDGE
const PLOT_WIDTH = CHART_WIDTH - 2 * EDGE
const PLOT_HEIGHT = CHART_HEIGHT - 2 * EDGE

export type ChartPoint = {
  day: string
  amount: number | undefined
  label: string
  byProvider?: Readonly<Record<string, number>>
}
export type ChartSeries = { key: string; label: string }

/**
 * Three points lie at 4, 300 and 596. A single point is centred, which also avoids dividing by
 * zero.
 */
export const pointX = (index: number, count: number): number =>
  count > 1 ? EDGE + (index / (count - 1)) * PLOT_WIDTH : CHART_WIDTH / 2

/**
 * SVG's y axis points down, so the maximum is at the top: with a `max` of 10, the values 10, 5 and
 * 0 lie at 4, 100 and 196. If `max` is 0, a value of 0 stays on the floor.
 */
export const pointY = (value: number, max: number): number => EDGE + (1 - value / (max || 1)) * PLOT_HEIGHT

export type Run = { line: string; area: string | undefined; points: readonly PlotPoint[] }

/** Splits a chart's line into parts, with a gap where days have no value. */
export function buildRuns(values: readonly (number | undefined)[], max: number): Run[] {
  const runs: PlotPoint[][] = []
  values.forEach((value, index) => {
    if (value === undefined) return
    const point = { x: pointX(index, values.length), y: pointY(value, max) }
    // A defined value before this one was already added to the last run, so that run exists. The
    // values 0, undefined, 5, 7 give the runs [0] and [5, 7].
    if (index > 0 && values[index - 1] !== undefined) runs.at(-1)!.push(point)
    else runs.push([point])
  })
  return runs.map((points) => {
    const line = smoothLinePath(points)
    const [first, last] = [points[0]!, points.at(-1)!]
    const area = `${line} L${last.x.toFixed(2)},${FLOOR} L${first.x.toFixed(2)},${FLOOR} Z`
    return { line, area: points.length > 1 ? area : undefined, points }
  })
}

export const CHART_TOOLTIP_WIDTH = 240
const TOOLTIP = { base: 56, line: 20, most: 200, distance: 12 }

export type ChartHover = { index: number; left: number; top: number }

/** Returns the point nearest to the pointer, and a position that keeps its tooltip inside the chart. */
export function findHover(
  pointer: { x: number; y: number },
  { width, height }: { width: number; height: number },
  { points, lines }: { points: number; lines: number },
): ChartHover {
  const x = clamp(pointer.x, { min: 0, max: width })
  const y = clamp(pointer.y, { min: 0, max: height })
  const size = {
    width: Math.min(CHART_TOOLTIP_WIDTH, width),
    height: Math.min(TOOLTIP.most, TOOLTIP.base + TOOLTIP.line * lines),
  }
  // Prefers the side after the pointer, then the side before it. The clamp handles the case where
  // neither has enough room.
  const place = (at: number, length: number, room: number) => {
    const after = at + TOOLTIP.distance
    const fitting = after + length <= room ? after : at - TOOLTIP.distance - length
    return clamp(fitting, { min: 0, max: Math.max(0, room - length) })
  }
  return {
    index: clamp(Math.round((x / width) * (points - 1)), { min: 0, max: Math.max(0, points - 1) }),
    left: place(x, size.width, width),
    top: place(y, size.height, height),
  }
}
