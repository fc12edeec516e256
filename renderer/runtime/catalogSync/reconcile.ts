import { PerHost } from '../connections/connectedHost.ts'
import { restartInventoryPass } from './inventoryPass.ts'
import { catalogSyncStates, depsOfState, isCurrentState, nowOf, type CatalogSyncState } from './state.ts'

const SWEEP_INTERVAL_MS = 30_000
const RECONCILE_INTERVAL_MS = 5 * 60_000

const sweeps = new PerHost<ReturnType<typeof setInterval>>(clearInterval)

/**
 * Reads a host's whole list of projects or threads from time to time, even if the host reported no change,
 * since its notices can get lost.
 */
export function startCatalogReconcile(key: string): void {
  sweeps.getOrMake(key, () => setInterval(sweep, SWEEP_INTERVAL_MS, key))
}

export function stopCatalogReconcile(key: string): void {
  sweeps.end(key)
}

function sweep(key: string): void {
  const state = catalogSyncStates.get(key)
  if (state) reconcile(state)
}

function reconcile(state: CatalogSyncState): void {
  const { connectionKey: key, reconcileKind: kind } = state
  const deps = depsOfState(state)
  if (!deps || !isCurrentState(state) || deps.runtimeStatus(key) !== 'online' || !deps.isForeground()) return
  const now = nowOf(deps)
  if (now - state.lastReconcileAt < RECONCILE_INTERVAL_MS || state[kind].isInventoryRunning) return
  state.lastReconcileAt = now
  state.reconcileKind = kind === 'threads' ? 'projects' : 'threads'
  restartInventoryPass(key, kind)
}
