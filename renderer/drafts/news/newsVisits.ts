import { createStore, type StoreApi } from 'zustand'
import { emptyStream, type NewsStream } from './planner/planNewsStream.ts'
import { type DiscoveryHistory, type HighlightHistory, useNewsLineStore } from './useNewsLineStore.ts'

/**
 * The state of the line with tips and news above a new thread. It is kept while the user is on another page,
 * so that the line continues afterwards.
 */
export type NewsLineVisit = {
  seed: number
  /**
   * When this visit began. Items expire relative to this time instead of the current one, so that none
   * disappears while the user is reading.
   */
  startedAt: number
  /**
   * How often each change from the release notes was shown before this visit. Not updated during the visit,
   * so that the line keeps showing the same items.
   */
  highlightHistory: HighlightHistory
  discoveryHistory: DiscoveryHistory
  progress: StoreApi<VisitProgress>
}

export type VisitProgress = {
  onScreen: { id?: string; slotKey?: string; index: number }
  highestViewedIndex: number
  paused: boolean
  /** The items for which `onShown` was called. */
  counted: ReadonlySet<string>
  stream: NewsStream
}

let remembered: { key: string; visit: NewsLineVisit } | undefined

/**
 * Returns the state in which the user last saw the line of news, if that was on the page with this key.
 * Otherwise returns a new state.
 */
export function openNewsVisit(key?: string): NewsLineVisit {
  if (key !== undefined && remembered?.key === key) return remembered.visit
  const visit = startVisit()
  if (key !== undefined) remembered = { key, visit }
  return visit
}

function startVisit(): NewsLineVisit {
  const seed = crypto.getRandomValues(new Uint32Array(1))[0]!
  const { highlightHistory, discoveryHistory } = useNewsLineStore.getState()
  return {
    seed,
    startedAt: Date.now(),
    highlightHistory,
    discoveryHistory,
    progress: createStore<VisitProgress>(() => ({
      onScreen: { index: 0 },
      highestViewedIndex: 0,
      paused: false,
      counted: new Set(),
      stream: emptyStream(seed),
    })),
  }
}
