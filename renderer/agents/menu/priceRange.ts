import type { Message } from '../../frame/text/t.ts'

/** Dollars per million tokens. */
export type PriceTerms = {
  inputMin: number
  inputMax: number
  outputMin: number
  outputMax: number
  free: boolean
}

/**
 * The prices of a model. If several models work together, these fields are for the first one, and
 * `components` contains the others.
 */
export type PriceRange = PriceTerms & {
  label?: Message
  components?: { label: Message; terms: PriceTerms }[]
}

/** Returns the range that covers all prices, or undefined if their `components` differ. */
export function mergePriceRanges(prices: readonly PriceRange[]): PriceRange | undefined {
  const [first] = prices
  if (!first || prices.some((price) => shapeOf(price) !== shapeOf(first))) return undefined
  if (!first.components) return span(prices)
  return {
    ...span(prices),
    label: first.label,
    components: first.components.map(({ label }, index) => ({
      label,
      terms: span(prices.flatMap(({ components }) => components?.[index]?.terms ?? [])),
    })),
  }
}

const shapeOf = ({ label, components = [] }: PriceRange) =>
  JSON.stringify([label, ...components.map((component) => component.label)])

function span(prices: readonly PriceTerms[]): PriceTerms {
  return {
    inputMin: Math.min(...prices.map(({ inputMin }) => inputMin)),
    inputMax: Math.max(...prices.map(({ inputMax }) => inputMax)),
    outputMin: Math.min(...prices.map(({ outputMin }) => outputMin)),
    outputMax: Math.max(...prices.map(({ outputMax }) => outputMax)),
    free: prices.every(({ free }) => free),
  }
}
