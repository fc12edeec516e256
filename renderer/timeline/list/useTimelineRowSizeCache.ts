import type { LegendListRef } from '@legendapp/list/react'
import { useLayoutEffect, useRef } from 'react'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import {
  readRowMeasurements,
  writeRowMeasurements,
  type RowMeasurement,
} from '../../state/conversation/projection/rowMeasurements.ts'
import { entryItemIds, type TimelineEntry } from '../../state/conversation/projection/timelineEntries.ts'
import { readRuntimeItem } from '../useRuntimeItem.ts'
import { CONVERSATION_WIDTH, MAX_CACHED_ROWS } from './limits.ts'
import { useStableCallback } from './useStableCallback.ts'

/**
 * Stores the heights of a thread's finished rows, so that the list needn't estimate them when the thread is
 * opened again.
 */
export function useTimelineRowSizeCache(
  threadId: string,
  entries: readonly TimelineEntry[],
  list: LegendListRef | null,
  scroller: HTMLElement | null,
): void {
  /**
   * Identifies the layout, such as its width, in which the rows were measured. Null once the layout has
   * changed. From then on, no heights are stored, because they would be a mixture of two layouts.
   */
  const signature = useRef<string | null>(undefined)

  const restore = useStableCallback((into: LegendListRef, scroller: HTMLElement) => {
    const current = layoutSignature(scroller)
    if (!current || signature.current === null) return
    if (signature.current !== undefined) {
      if (signature.current !== current) signature.current = null
      return
    }
    signature.current = current
    const { sizes, indexByKey } = into.getState()
    for (const { key, size } of readRowMeasurements(threadId, current)) {
      const isWanted = indexByKey(key) !== undefined && !isDrawn(scroller, key) && sizes.get(key) !== size
      if (isWanted) into.setItemSize(key, { height: size, width: scroller.clientWidth })
    }
  })

  const save = useStableCallback((sizes: ReadonlyMap<string, number>, measured: ReadonlySet<string>) => {
    if (!signature.current || !threadsById(useAppStore.getState().threads).has(threadId)) return
    const cached = new Set(readRowMeasurements(threadId, signature.current).map(({ key }) => key))
    const rows: RowMeasurement[] = []
    for (const [index, entry] of entries.entries()) {
      const { id: key } = entry
      const size = measured.has(key) || cached.has(key) ? sizes.get(key) : undefined
      if (size !== undefined && isSettled(threadId, entry)) rows.push({ key, index, size })
      if (rows.length > MAX_CACHED_ROWS) break
    }
    writeRowMeasurements(threadId, signature.current, rows)
  })

  const hasEntries = entries.length > 0
  useLayoutEffect(() => {
    if (!list || !scroller || !hasEntries) return undefined
    restore(list, scroller)
    const observer = new ResizeObserver(() => restore(list, scroller))
    observer.observe(scroller)
    return () => {
      observer.disconnect()
      save(list.getState().sizes, measuredKeysOf(list))
    }
  }, [list, scroller, hasEntries, restore, save])
}

const measuredKeys = new WeakMap<LegendListRef, Set<string>>()

/**
 * Returns the keys of the rows that were really measured. The sizes that the list itself returns include
 * calculated ones.
 */
export function measuredKeysOf(list: LegendListRef): Set<string> {
  let keys = measuredKeys.get(list)
  if (!keys) measuredKeys.set(list, (keys = new Set()))
  return keys
}

function layoutSignature(scroller: HTMLElement): string | undefined {
  if (scroller.clientWidth === 0) return undefined
  const { fontSize } = getComputedStyle(scroller)
  return `${Math.min(scroller.clientWidth, CONVERSATION_WIDTH)} ${fontSize} ${innerHeight}`
}

function isDrawn(scroller: HTMLElement, key: string): boolean {
  return scroller.querySelector(`[data-item-id="${CSS.escape(key)}"]`) !== null
}

/**
 * Whether a row keeps its height. Rows that can be expanded don't, because they are collapsed when they
 * appear again.
 */
function isSettled(threadId: string, entry: TimelineEntry): boolean {
  if (entry.kind === 'tool_call_group') return false
  return entryItemIds(entry).every((id) => {
    const item = readRuntimeItem(threadId, id)
    return item?.state === 'completed' && (entry.kind === 'image_group' || item.type.endsWith('_message'))
  })
}
