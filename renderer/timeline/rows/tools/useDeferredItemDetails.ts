import { useEffect, useMemo, useState } from 'react'
import { normalizeRuntimeItem } from '../../../state/conversation/items/normalizeRuntimeItem.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'
import { useItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { loadHistoryItemDetail } from './loadHistoryItemDetail.ts'

const MAX_BATCH = 50

/**
 * Returns the complete item, which is read from its host while the row is open. If reading fails, `failed` is
 * true, and `pending` stays true.
 */
export function useDeferredItemDetails(item: RuntimeItem, isExpanded: boolean) {
  const wanted = useMemo(() => (isExpanded ? [item] : []), [isExpanded, item])
  const { items, status, retry } = useDeferredItemsDetails(wanted)
  return { item: items[0] ?? item, pending: status !== 'ready', failed: status === 'unmerged', retry }
}

/**
 * Returns the complete items, which may have to be read from their host. The status `unmerged` means that the
 * incomplete ones are returned, because there are too many to read, or one couldn't be read.
 */
export function useDeferredItemsDetails(items: readonly RuntimeItem[]) {
  const threadId = useItemMarkdownContext()?.threadId
  const count = items.filter((item) => item.detailsDeferred).length
  const canLoad = threadId !== undefined && count <= MAX_BATCH
  const [attempt, setAttempt] = useState(0)
  const [answer, setAnswer] = useState<{
    of: readonly RuntimeItem[]
    attempt: number
    items?: RuntimeItem[]
  }>()

  useEffect(() => {
    if (count === 0 || !canLoad) return undefined
    let isWanted = true
    const loads = items.map((item) =>
      item.detailsDeferred ? loadHistoryItemDetail(threadId, item) : undefined,
    )
    void Promise.all(
      loads.map(async (load, index) => (load ? normalizeRuntimeItem(await load.promise) : items[index]!)),
    )
      .catch(() => undefined)
      .then((loaded) => isWanted && setAnswer({ of: items, attempt, items: loaded }))
    return () => {
      isWanted = false
      for (const load of loads) load?.release()
    }
  }, [threadId, items, count, canLoad, attempt])

  const current = answer?.of === items && answer.attempt === attempt ? answer : undefined
  const status = count === 0 || current?.items ? 'ready' : current || !canLoad ? 'unmerged' : 'pending'
  return { items: current?.items ?? items, status, retry: () => setAttempt(attempt + 1) } as const
}
