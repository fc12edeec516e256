import { clamp } from '../../../frame/util/clamp.ts'
import type { NewsItem } from '../newsItem.ts'
import type { NewsSlot } from './planNewsStream.ts'
import { nextRandom } from './random.ts'

type Batch = {
  pool: readonly NewsItem[]
  promotions: readonly NewsItem[]
  /** The items that are already planned, in their order. */
  prior: readonly NewsSlot[]
  size: number
  batchIndex: number
  nextSeq: number
  rngState: number
}

/** Plans which news items are shown next: a varied selection, with an occasional promotion. */
export function planNewsBatch(batch: Batch): { slots: NewsSlot[]; nextSeq: number; rngState: number } {
  const { pool, promotions, prior, size, batchIndex } = batch
  let { nextSeq, rngState } = batch
  const random = () => {
    const drawn = nextRandom(rngState)
    rngState = drawn.state
    return drawn.value
  }
  const slots: NewsSlot[] = []
  const add = ({ id, kind, category, subject }: NewsItem) => {
    const about = { ...(category && { category }), ...(subject && { subject }) }
    slots.push({ slotKey: `${id}#${nextSeq++}`, itemId: id, kind, ...about, batchIndex })
  }

  if (pool.length === 0) {
    const isRepetition = promotions.length === 1 && prior.length > 0
    const count = promotions.length > 1 ? size : promotions.length
    for (let index = 0; index < count && !isRepetition; index++) {
      add(pickPromotion(promotions, [...prior, ...slots], random))
    }
    return { slots, nextSeq, rngState }
  }
  const promotionAt = promotions.length > 0 ? promotionPosition(prior, size, random) : undefined
  for (let index = 0; index < size; index++) {
    add(
      index === promotionAt
        ? pickPromotion(promotions, [...prior, ...slots], random)
        : pickNewsItem(pool, prior, slots, random),
    )
  }
  return { slots, nextSeq, rngState }
}

const SLOTS_BETWEEN_PROMOTIONS = 3

function promotionPosition(
  prior: readonly NewsSlot[],
  size: number,
  random: () => number,
): number | undefined {
  if (prior.length === 0) return size > 1 ? 1 : 0
  const last = prior.findLastIndex(({ kind }) => kind === 'promotion')
  const gap = last < 0 ? SLOTS_BETWEEN_PROMOTIONS + 1 : prior.length - 1 - last
  const earliest = Math.max(0, SLOTS_BETWEEN_PROMOTIONS - gap)
  if (earliest >= size) return undefined
  const latest = Math.min(size - 1, earliest + 2)
  return earliest + Math.floor(random() * (latest - earliest + 1))
}

/**
 * Selects a promotion, which is a request to the user. Avoids the last one, and prefers those that were shown
 * least often and longest ago.
 */
function pickPromotion(
  promotions: readonly NewsItem[],
  slots: readonly NewsSlot[],
  random: () => number,
): NewsItem {
  const newest = slots.findLast(({ kind }) => kind === 'promotion')
  return smallest(promotions, ({ id }) => [
    promotions.length > 1 && newest?.itemId === id ? 1 : 0,
    slots.filter(({ itemId }) => itemId === id).length,
    slots.findLastIndex(({ itemId }) => itemId === id),
    random(),
  ])
}

const RECENT_SLOTS = 10
const RECENT_OF_PRIOR = 5

function pickNewsItem(
  pool: readonly NewsItem[],
  prior: readonly NewsSlot[],
  batch: readonly NewsSlot[],
  random: () => number,
): NewsItem {
  const all = [...prior, ...batch]
  const urgent = all.length === 0 ? pool.find((item) => item.urgent) : undefined
  if (urgent) return urgent
  const recent = prior.slice(-RECENT_OF_PRIOR)
  const lastKind = all.at(-1)?.kind
  /** Returns how many recent news items have this category or subject. Those in this batch count twice. */
  const weigh = (about: 'category' | 'subject', value: string | undefined) =>
    value === undefined
      ? 0
      : 2 * batch.filter((slot) => slot[about] === value).length +
        recent.filter((slot) => slot[about] === value).length

  return smallest(pool, ({ id, kind, category, subject, weight = 1 }) => {
    const isSameKind = (slot: NewsSlot) => slot.kind === kind
    const repetition =
      (lastKind === kind ? 6 : 0) +
      4.5 * batch.filter(isSameKind).length +
      1.4 * recent.filter(isSameKind).length +
      2.4 * weigh('category', category) +
      3 * weigh('subject', subject)
    const preference = 0.6 * clamp(weight, { min: 0.5, max: 2 })
    const isIn = (slots: readonly NewsSlot[]) => (slots.some(({ itemId }) => itemId === id) ? 1 : 0)
    return [
      isIn(batch),
      all.filter(({ itemId }) => itemId === id).length,
      isIn(all.slice(-RECENT_SLOTS)),
      repetition - preference + 3.2 * random(),
      all.findLastIndex(({ itemId }) => itemId === id),
    ]
  })
}

/**
 * Returns the item with the lowest rank. A rank is a list of numbers, which are compared one by one. Some of
 * them are random, so `rankOf` must be called exactly once for each item, and in order.
 */
function smallest(items: readonly NewsItem[], rankOf: (item: NewsItem) => number[]): NewsItem {
  const ranked = items.map((item) => ({ item, rank: rankOf(item) }))
  return ranked.reduce((best, next) => (isLess(next.rank, best.rank) ? next : best)).item
}

function isLess(a: readonly number[], b: readonly number[]): boolean {
  const index = a.findIndex((value, at) => value !== b[at])
  return index >= 0 && a[index]! < b[index]!
}
