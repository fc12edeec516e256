/** Separates the fields by single spaces, and removes the spaces before the first and after the last one. */
export function normalizeCronExpression(expression: string): string {
  return expression.trim().replace(/\s+/g, ' ')
}

/** The ranges of minute, hour, day of the month, month and weekday. Sunday can be 0 or 7. */
const RANGES = [
  [0, 59],
  [0, 23],
  [1, 31],
  [1, 12],
  [0, 7],
] as const

/** Whether a normalized expression has five fields with valid numbers, ranges, lists and steps. */
export function isFiveFieldNumericCron(expression: string): boolean {
  const fields = expression.split(' ')
  return (
    fields.length === RANGES.length &&
    RANGES.every(([min, max], index) => fields[index]?.split(',').every((part) => isCronPart(part, min, max)))
  )
}

/**
 * Replaces each list in a cron expression by its single values, without duplicates. Parsers reject a list
 * that contains a value twice, such as "1-5,3".
 */
export function withoutRepeatedValues(expression: string): string {
  const fields = expression.split(' ')
  return RANGES.map(([min, max], index) => {
    const field = fields[index]!
    if (!field.includes(',')) return field
    const values = field.split(',').flatMap((part) => {
      const [, first, last, step] = CRON_PART.exec(part)!
      const end = Number(last ?? (step ? max : (first ?? max)))
      const named: number[] = []
      for (let value = Number(first ?? min); value <= end; value += Number(step ?? 1)) named.push(value)
      return named
    })
    return [...new Set(index === 4 ? values.map((day) => day % 7) : values)].join(',')
  }).join(' ')
}

const CRON_PART = /^(?:\*|(\d{1,2})(?:-(\d{1,2}))?)(?:\/(\d{1,2}))?$/

function isCronPart(part: string, min: number, max: number): boolean {
  const match = CRON_PART.exec(part)
  if (!match) return false
  const [, first, last = first, step] = match
  const inRange =
    first === undefined || (Number(first) >= min && Number(last) <= max && Number(first) <= Number(last))
  return inRange && (step === undefined || Number(step) > 0)
}

export function isValidIanaTimeZone(timeZone: string): boolean {
  try {
    new Intl.DateTimeFormat('en', { timeZone })
    // `Intl` also accepts offsets such as +02:00, which aren't time zones.
    return /^[A-Za-z]/.test(timeZone)
  } catch {
    return false
  }
}
