import { createStore, type StoreApi } from 'zustand'
import { emptyStream, type NewsStream } from './planner/planNewsStream.ts'
import { type DiscoveryHistory, type HighlightHistory, useNewsLineStore } from './useNewsLineStore.ts'

/** One look at the news line. It is kept while the user goes elsewhere and comes back. */
export type NewsLineVisit = {
  seed: number
  /** The time for all of its rules, so that nothing comes or goes by the clock. */
  startedAt: number
  /** As they were at the start: what is shown now counts from the next visit on. */
  highlightHistory: HighlightHistory
  discoveryHistory: DiscoveryHistory
  progress: StoreApi<VisitProgress>
}

export type VisitProgress = {
  onScreen: { id?: string; slotKey?: string; index: number }
  highestViewedIndex: number
  paused: boolean
  /** The items whose `onShown` has run. */
  counted: ReadonlySet<string>
  stream: NewsStream
}

let remembered: { key: string; visit: NewsLineVisit } | undefined

/** The visit with this key, if it was the last one; otherwise a new one. */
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
