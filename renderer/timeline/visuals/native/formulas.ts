import { clamp } from '../../../frame/util/clamp.ts'

export const OPERATIONS = ['add', 'subtract', 'multiply', 'divide', 'min', 'max'] as const
export const MAX_FORMULA_DEPTH = 12
const MAX_RESULT = 1e15
const GRID_TOLERANCE = 1e-6
export const NO_VALUE = '–'

export type Formula =
  | number
  | { input: string }
  | { op: (typeof OPERATIONS)[number]; args: [Formula, Formula] }
export type InputValues = ReadonlyMap<string, number>
export type NumberFormat = { style: 'decimal' | 'percent' | 'currency'; currency?: string }
type InputRange = { min: number; max: number; step: number }

const OPERATE: Record<(typeof OPERATIONS)[number], (a: number, b: number) => number> = {
  add: (a, b) => a + b,
  subtract: (a, b) => a - b,
  multiply: (a, b) => a * b,
  divide: (a, b) => a / b,
  min: Math.min,
  max: Math.max,
}

/**
 * Evaluates a formula of a visual. Returns null if the result is invalid. The formula can't be too large,
 * because its size was checked when the visual was validated.
 */
export function evaluateNativeVisualFormula(formula: Formula, inputs: InputValues): number | null {
  function valueOf(node: Formula): number {
    if (typeof node === 'number') return node
    const value =
      'input' in node
        ? (inputs.get(node.input) ?? NaN)
        : OPERATE[node.op](valueOf(node.args[0]), valueOf(node.args[1]))
    return Math.abs(value) <= MAX_RESULT ? value : NaN
  }
  const value = valueOf(formula)
  return Number.isNaN(value) ? null : value
}

export function isOnInputGrid({ min, max, step }: InputRange, value: number): boolean {
  const steps = (value - min) / step
  return value >= min && value <= max && Math.abs(steps - Math.round(steps)) <= GRID_TOLERANCE
}

export function snapToInputGrid({ min, max, step }: InputRange, value: number): number {
  const steps = clamp(Math.round((value - min) / step), {
    min: 0,
    max: Math.floor((max - min) / step + GRID_TOLERANCE),
  })
  // Avoids rounding errors, so that three steps of 0.1 are 0.3.
  return clamp(Number((min + steps * step).toPrecision(15)), { min, max })
}

/** Creating a formatter is slow, so use one for a whole column or chart. */
export function nativeValueFormatter(
  format: NumberFormat | undefined,
  locale: string,
  options?: Intl.NumberFormatOptions,
) {
  const digits =
    format?.style === 'currency'
      ? { trailingZeroDisplay: 'stripIfInteger' as const }
      : { maximumFractionDigits: format?.style === 'percent' ? 2 : 4 }
  const formatter = new Intl.NumberFormat(locale, { ...format, ...digits, ...options })
  return (value: number | null): string => (value === null ? NO_VALUE : formatter.format(value))
}
