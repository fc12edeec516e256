import type { StorageValue } from 'zustand/middleware'
import { parseJson } from '../../contracts/helpers/parseJson.ts'
import type { PersistedState } from '../app/types.ts'

const KEY = 'quorvane-tab-view'

/*
 * All tabs of a browser share one stored state of the application, so each tab also stores which threads it
 * shows. A new tab starts with those from the shared state.
 */

/**
 * The view that was stored last. `keepTabView` runs on every change of the store, even for each streamed word
 * of an answer, so it skips views that haven't changed.
 */
let keptView: PersistedState['view'] | null = null

export function keepTabView({ view }: PersistedState): void {
  if (view === keptView) return
  try {
    if (view) sessionStorage.setItem(KEY, JSON.stringify(view))
    else sessionStorage.removeItem(KEY)
    keptView = view
  } catch {
    // Storage is blocked or full: a reload may show an earlier view of this tab, or that of another tab.
  }
}

export function withTabView(record: StorageValue<PersistedState>): StorageValue<PersistedState> {
  const view = readTabView()
  return view ? { ...record, state: { ...record.state, view } } : record
}

function readTabView(): PersistedState['view'] {
  try {
    return (parseJson(sessionStorage.getItem(KEY) ?? '') ?? undefined) as PersistedState['view']
  } catch {
    return undefined
  }
}
