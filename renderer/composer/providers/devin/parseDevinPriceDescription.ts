/*
 * Reads model prices from Devin's text descriptions and turns them into the hint and explanation
 * for the model menu. Each line is parsed on its own, as a lead price with an optional sidekick
 * price, and the lines are then merged into one range. A single unreadable part makes the whole
 * description count as having no price.
 */
import { msg, t } from '../../../frame/text/t.ts'
import { formatPriceRange } from '../../../agents/menu/formatPriceRange.ts'
import type { ModelPrice } from '../../../agents/menu/modelMenuRegistries.ts'
import { mergePriceRanges, type PriceRange, type PriceTerms } from '../../../agents/menu/priceRange.ts'

const FREE: PriceTerms = { inputMin: 0, inputMax: 0, outputMin: 0, outputMax: 0, free: true }

/** Returns undefined unless every line is a price, because an incomplete price would be wrong. */
export function parseDevinPriceDescription(description: string): ModelPrice | undefined {
  const lines = description.split(/\r?\n/).map(parseDevinPriceLine)
  const price = lines.every((line) => line !== undefined) ? mergePriceRanges(lines) : undefined
  if (!price) return undefined
  const explanation = price.components
    ? t('Input and output, per million tokens: lead plus sidekick')
    : t('Input and output, per million tokens')
  return { hint: formatPriceRange(price), explanation, price }
}

/**
 * Splits a line at " · ". The first three parts are the lead price, and anything after them must
 * be a complete sidekick price or "Sidekick: Free".
 */
function parseDevinPriceLine(line: string): PriceRange | undefined {
  if (line.trim() === 'Free') return FREE
  const parts = line.trim().split(' · ')
  const lead = readTerms(parts.slice(0, 3), ['Input', 'Cached input', 'Output'])
  const rest = parts.slice(3)
  if (!lead || rest.length === 0) return lead
  const terms =
    rest.join() === 'Sidekick: Free'
      ? FREE
      : readTerms(rest, ['Sidekick input', 'Sidekick cached input', 'Sidekick output'])
  return (
    terms && {
      ...lead,
      label: msg('modelSelection.lead'),
      components: [{ label: msg('modelSelection.sidekick'), terms }],
    }
  )
}

/**
 * Expects the amounts in the order of `names`. "$3 / 1M Input", "$0.3 / 1M Cached input" and "$15
 * / 1M Output" give input 3 and output 15. The cached price must be valid but isn't returned.
 */
function readTerms(parts: readonly string[], names: readonly string[]): PriceTerms | undefined {
  const amounts = parts.map((part, index) => {
    const [, amount, name] = /^\$(\d+(?:\.\d+)?) \/ 1M (.+)$/.exec(part) ?? []
    return name === names[index] ? Number(amount) : NaN
  })
  const [input = NaN, , output = NaN] = amounts
  // The length is checked too, because a line with too few parts might contain no NaN.
  if (amounts.length !== names.length || amounts.some(Number.isNaN)) return undefined
  return {
    inputMin: input,
    inputMax: input,
    outputMin: output,
    outputMax: output,
    free: input === 0 && output === 0,
  }
}
