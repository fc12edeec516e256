import { isSameList } from '../../../contracts/helpers/isSameList.ts'
import type { NewsItem, NewsKind, NewsSources } from '../newsItem.ts'
import { planNewsBatch } from './planNewsBatch.ts'

/** A position in the planned order of news items. The same item can be planned several times. */
export type NewsSlot = {
  slotKey: string
  itemId: string
  kind: NewsKind
  category?: string
  subject?: string
  batchIndex: number
}

/** The planned order of the news items. More items are planned before the user reaches the end. */
export type NewsStream = {
  slots: readonly NewsSlot[]
  nextSeq: number
  rngState: number
  knownKinds: readonly NewsKind[]
}

export type NewsEntry = { slotKey: string; item: NewsItem }

export const BATCH_SIZE = 5
const MOST_BATCHES = 16

export const emptyStream = (seed: number): NewsStream => ({
  slots: [],
  nextSeq: 0,
  rngState: seed || 1,
  knownKinds: [],
})

export const newsPool = (sources: NewsSources): NewsItem[] => [
  ...sources.usage,
  ...sources.insights,
  ...sources.announcements,
  ...sources.discovery,
  ...sources.changelog,
  ...sources.tips,
]

export function newsSourceKinds(sources: NewsSources): NewsKind[] {
  const kinds = {
    insight: sources.insights,
    changelog: sources.changelog,
    announcement: sources.announcements,
    discovery: sources.discovery,
    usage: sources.usage,
    tip: sources.tips,
    promotion: sources.promotions,
  }
  return (Object.keys(kinds) as NewsKind[]).filter((kind) => kinds[kind].length > 0)
}

/**
 * Returns how many news items must be planned while the user sees the one at this position: at least two more
 * than that, in whole batches.
 */
export function newsStreamTarget(viewedIndex: number): number {
  return (Math.floor((Math.max(0, viewedIndex) + 2) / BATCH_SIZE) + 1) * BATCH_SIZE
}

/**
 * Updates the plan for the available items, and extends it to the given length. Items that were already shown
 * keep their positions.
 */
export function planNewsStream(
  stream: NewsStream,
  sources: NewsSources,
  target: number,
  viewedThrough: number,
): { stream: NewsStream; entries: NewsEntry[] } {
  const pool = newsPool(sources)
  const items = new Map([...pool, ...sources.promotions].map((item) => [item.id, item]))
  if (items.size === 0) {
    const isEmpty = stream.slots.length === 0 && stream.knownKinds.length === 0
    return { stream: isEmpty ? stream : { ...stream, slots: [], knownKinds: [] }, entries: [] }
  }

  const knownKinds = newsSourceKinds(sources)
  let slots = stream.slots.filter(({ itemId }) => items.has(itemId))
  const hasNewKind = stream.slots.length > 0 && knownKinds.some((kind) => !stream.knownKinds.includes(kind))
  // Keep only what the user has already seen, and plan the rest again. Otherwise a new kind of item would
  // have to wait until the end.
  if (hasNewKind) slots = slots.slice(0, Math.max(1, viewedThrough + 1))

  let { nextSeq, rngState } = stream
  const length = pool.length === 0 && sources.promotions.length === 1 ? 1 : target
  for (let batches = 0; batches < MOST_BATCHES && slots.length < length; batches++) {
    const batch = planNewsBatch({
      pool,
      promotions: sources.promotions,
      prior: slots,
      size: Math.min(BATCH_SIZE, length - slots.length),
      batchIndex: Math.floor(slots.length / BATCH_SIZE),
      nextSeq,
      rngState,
    })
    if (batch.slots.length === 0) break
    slots = [...slots, ...batch.slots]
    ;({ nextSeq, rngState } = batch)
  }

  const isUnchanged = isSameList(slots, stream.slots) && isSameList(knownKinds, stream.knownKinds)
  return {
    stream: isUnchanged ? stream : { slots, nextSeq, rngState, knownKinds },
    entries: slots.map(({ slotKey, itemId }) => ({ slotKey, item: items.get(itemId)! })),
  }
}
