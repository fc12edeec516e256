/*
 * Cuts a state down to a byte budget by removing entries from its `threads` list. It first
 * collects the ids that panes show or keep alive, reserves room for those threads, and then fills
 * the remainder from the start of the list. The result is measured again before it is returned,
 * and the input is left unchanged.
 */
import { isRecord, type Fields } from '../../contracts/helpers/isRecord.ts'
import { estimateValueBytes } from './estimateValueBytes.ts'

export const STATE_BUDGET_BYTES = 8 * 1024 * 1024

export type StateBudgetResult<Value> =
  | { kind: 'unchanged'; value: Value; bytes: number }
  | { kind: 'truncated'; value: Value; bytes: number; droppedThreadCount: number }
  /**
   * The state exceeds the storage budget even without the threads that may be dropped. `bytes` is its
   * original size.
   */
  | { kind: 'oversized'; bytes: number }

/**
 * Shrinks the persisted application state to the storage budget by dropping threads that no pane shows; they
 * are read again from their hosts. The list is in the user's order, so the first threads are kept.
 */
export function fitStateToBudget<Value>(value: Value, budget = STATE_BUDGET_BYTES): StateBudgetResult<Value> {
  const bytes = estimateValueBytes(value)
  if (bytes <= budget) return { kind: 'unchanged', value, bytes }
  const oversized = { kind: 'oversized', bytes } as const
  if (!isRecord(value) || !isRecord(value.state)) return oversized
  const { state } = value
  if (!Array.isArray(state.threads) || state.threads.length === 0) return oversized

  const threads: unknown[] = state.threads
  const keptIds = shownPaneIds(state)
  const isKept = (thread: unknown) => isRecord(thread) && keptIds.has(thread.id)
  // Builds new objects, because size estimates are cached per object and a modified one would keep
  // its old estimate.
  const withThreads = (list: unknown[]) => ({ ...value, state: { ...state, threads: list } })

  // Shown threads are paid for first, wherever they are in the list. `room` can become negative;
  // then the other threads are all dropped, and the final size check decides.
  let room = budget - estimateValueBytes(withThreads([]))
  for (const thread of threads) if (isKept(thread)) room -= estimateValueBytes(thread)
  let isFull = false
  const staying = threads.filter((thread) => {
    if (isKept(thread)) return true
    const size = estimateValueBytes(thread)
    // Once a thread doesn't fit, this stays true: with 1562 bytes left, a thread of 10,096 is
    // dropped, and so is a later one of 296.
    isFull ||= size > room
    if (!isFull) room -= size
    return !isFull
  })
  const droppedThreadCount = threads.length - staying.length
  if (droppedThreadCount === 0) return oversized

  const smaller = withThreads(staying)
  const smallerBytes = estimateValueBytes(smaller)
  if (smallerBytes > budget) return oversized
  return { kind: 'truncated', value: smaller as Value, bytes: smallerBytes, droppedThreadCount }
}

/**
 * Gathers ids from the keep-alive list, the group layouts and an open thread view. The caller
 * compares them with thread ids.
 */
function shownPaneIds(state: Fields): Set<unknown> {
  const ids = new Set<unknown>(textsOf(state.keepAlivePaneIds))
  const { view, groupLayouts } = state
  const layouts = isRecord(groupLayouts) ? Object.values(groupLayouts) : []
  if (isRecord(view) && view.kind === 'thread') layouts.push(view)
  for (const layout of layouts) {
    if (!isRecord(layout)) continue
    for (const id of textsOf(layout.panes)) ids.add(id)
    addLeafIds(layout.paneLayout, ids)
  }
  return ids
}

function addLeafIds(node: unknown, ids: Set<unknown>): void {
  if (!isRecord(node)) return
  if (node.kind === 'leaf' && typeof node.paneId === 'string') ids.add(node.paneId)
  if (node.kind === 'split' && Array.isArray(node.children)) {
    for (const child of node.children) addLeafIds(child, ids)
  }
}

/**
 * Anything but an array counts as empty, and elements that aren't strings are skipped.
 */
function textsOf(list: unknown): string[] {
  return Array.isArray(list) ? list.filter((value) => typeof value === 'string') : []
}
