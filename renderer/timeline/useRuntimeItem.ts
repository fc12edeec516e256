/*
 * Lets components read the runtime items of a thread and render again when they change. All of
 * them share one subscription to the app store, which passes a change on only to the listeners of
 * the affected threads. React then reads a snapshot and compares it by identity, so snapshots must
 * stay the same object while nothing has changed.
 */
import { isSameList } from '../contracts/helpers/isSameList.ts'
import { useCallback, useRef, useSyncExternalStore } from 'react'
import { useAppStore } from '../state/app/store.ts'
import { changedThreadsSince } from '../state/conversation/items/lineage.ts'
import type { RuntimeItem, ThreadRuntimeState } from '../state/conversation/items/types.ts'

type ItemsState = Pick<ThreadRuntimeState, 'runtimeItemsByIdByThread'>
type ItemsStore = { subscribe: (listener: (state: ItemsState, before: ItemsState) => void) => () => void }

const subscribeToThread = createThreadItemSubscriptions(useAppStore)

export function readRuntimeItem(threadId: string, itemId: string): RuntimeItem | undefined {
  return useAppStore.getState().runtimeItemsByIdByThread[threadId]?.[itemId]
}

export function useRuntimeItem(threadId: string, itemId: string): RuntimeItem | undefined {
  return useSyncExternalStore(useThreadSubscription(threadId), () => readRuntimeItem(threadId, itemId))
}

/** Returns the items that exist. The array stays the same object until one of them changes. */
export function useRuntimeItems(threadId: string, itemIds: readonly string[]): RuntimeItem[] {
  const last = useRef<RuntimeItem[]>([])
  return useSyncExternalStore(useThreadSubscription(threadId), () => {
    // An ID without an item adds an empty array, which `flatMap` drops. So the result can be
    // shorter than `itemIds`.
    const items = itemIds.flatMap((id) => readRuntimeItem(threadId, id) ?? [])
    // `flatMap` creates a new array for each snapshot. Returning that directly would look like a
    // change every time, and React would render again endlessly.
    if (!isSameList(items, last.current)) last.current = items
    return last.current
  })
}

function useThreadSubscription(threadId: string) {
  // React subscribes again whenever it gets another function, so this one only changes with the
  // thread.
  return useCallback((listener: () => void) => subscribeToThread(threadId, listener), [threadId])
}

/**
 * Lets rows subscribe to the items of one thread, so that they aren't notified when an item of another thread
 * changes.
 */
export function createThreadItemSubscriptions(store: ItemsStore) {
  const listenersByThread = new Map<string, Set<() => void>>()
  let stopListening: (() => void) | undefined

  function notify(state: ItemsState, before: ItemsState): void {
    if (state.runtimeItemsByIdByThread === before.runtimeItemsByIdByThread) return
    const changed = changedThreadsSince(before.runtimeItemsByIdByThread, state.runtimeItemsByIdByThread)
    // If the changed threads can't be told, the listeners of all threads are notified.
    for (const threadId of changed ?? listenersByThread.keys()) {
      for (const listener of listenersByThread.get(threadId) ?? []) listener()
    }
  }

  return function subscribe(threadId: string, listener: () => void): () => void {
    const listeners = listenersByThread.get(threadId) ?? new Set()
    // The wrapper is unique for each call, so subscribing the same listener twice makes two
    // entries, and each is removed separately.
    const own = () => listener()
    listenersByThread.set(threadId, listeners.add(own))
    stopListening ??= store.subscribe(notify)
    return () => {
      // A repeated call finds nothing to delete and stops here. Otherwise, it could remove the
      // newer set that another subscriber has since created for this thread.
      if (!listeners.delete(own) || listeners.size > 0) return
      listenersByThread.delete(threadId)
      if (listenersByThread.size > 0) return
      // The last listener of the last thread is gone, so the store is released. Clearing the
      // variable lets the next `subscribe` connect again.
      stopListening?.()
      stopListening = undefined
    }
  }
}
