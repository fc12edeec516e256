import type { StorageValue } from 'zustand/middleware'
import { parseJson } from '../../contracts/helpers/parseJson.ts'
import type { PersistedState } from '../app/types.ts'

const KEY = 'quorvane-tab-view'

/* The tabs of a browser share one record, so each keeps for itself what it shows. A new tab begins with the record's view. */

/** Each change of the store leads here, also every word of an answer. */
let keptView: PersistedState['view'] | null = null

export function keepTabView({ view }: PersistedState): void {
  if (view === keptView) return
  try {
    if (view) sessionStorage.setItem(KEY, JSON.stringify(view))
    else sessionStorage.removeItem(KEY)
    keptView = view
  } catch {
    // No storage, or no room: a reload shows what was opened last in any tab.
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
