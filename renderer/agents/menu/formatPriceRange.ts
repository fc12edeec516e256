import { msg, t } from '../../frame/text/t.ts'
import type { PriceRange, PriceTerms } from './priceRange.ts'

/**
 * Formats the prices of input and output as "$1–3 / $15". If several models work together, joins their prices
 * with a plus.
 */
export function formatPriceRange(price: PriceRange): string {
  return [price, ...(price.components ?? []).map(({ terms }) => terms)].map(formatTerms).join(' + ')
}

function formatTerms({ inputMin, inputMax, outputMin, outputMax, free }: PriceTerms): string {
  return free
    ? t(msg('Free', 'price of a model'))
    : `${dollars(inputMin, inputMax)} / ${dollars(outputMin, outputMax)}`
}

const dollars = (min: number, max: number) => (min === max ? `$${min}` : `$${min}–${max}`)
