/* The cells of a 3 × 3 grid, numbered row by row, that are lit in each step of a pattern. */
export const PIXEL_PATTERNS = {
  waveLR: ['036', '147', '258'],
  waveRL: ['258', '147', '036'],
  waveTB: ['012', '345', '678'],
  waveBT: ['678', '345', '012'],
  diagTL: ['0', '13', '246', '57', '8'],
  diagBR: ['8', '57', '246', '13', '0'],
  diagTR: ['2', '15', '048', '37', '6'],
  diagBL: ['6', '37', '048', '15', '2'],
  orbit: ['0', '1', '2', '5', '8', '7', '6', '3'],
  snake: ['0', '1', '2', '5', '4', '3', '6', '7', '8'],
  spiral: ['0', '1', '2', '5', '8', '7', '6', '3', '4'],
  checker: ['02468', '1357'],
  breathe: ['4', '1357', '0268', '1357'],
  corners: ['0', '2', '8', '6'],
  lRotate: ['0367', '0125', '1258', '3678'],
  pulse: ['4', '13457', '012345678', '13457'],
  scatter: ['05', '27', '16', '48', '3'],
} as const satisfies Record<string, readonly string[]>

export type PixelPattern = keyof typeof PIXEL_PATTERNS

export const PIXEL_PATTERN_NAMES = Object.keys(PIXEL_PATTERNS) as PixelPattern[]

export const PIXEL_CELLS = [0, 1, 2, 3, 4, 5, 6, 7, 8] as const

const SLOW_PATTERNS: readonly PixelPattern[] = ['checker', 'pulse', 'scatter']
const SLOW_FACTOR = 1.35
const SHORTEST_STEP_MS = 80

/**
 * Returns how long one cycle of a pattern takes. Both the result and `speed`, the time per step, are in
 * milliseconds.
 */
export function cycleDuration(pattern: PixelPattern, speed: number): number {
  const factor = SLOW_PATTERNS.includes(pattern) ? SLOW_FACTOR : 1
  return Math.max(SHORTEST_STEP_MS, Math.round(speed * factor)) * PIXEL_PATTERNS[pattern].length
}

/** How bright a cell is while it is lit, and one and two steps later. */
const TRAIL = [1, 0.45, 0.08]

/** The brightness of a cell in each step of a pattern. */
export function cellOpacities(pattern: PixelPattern, cell: number): number[] {
  const frames: readonly string[] = PIXEL_PATTERNS[pattern]
  const isLit = frames.map((frame) => frame.includes(String(cell)))
  return frames.map((_frame, step) => {
    const age = TRAIL.findIndex((_opacity, back) => isLit.at((step - back) % frames.length))
    return TRAIL[age] ?? 0
  })
}
