import { restartInventoryPass } from './inventoryPass.ts'
import { catalogSyncStates, depsOfState, isCurrentState, nowOf, type CatalogSyncState } from './state.ts'

const SWEEP_INTERVAL_MS = 30_000
const RECONCILE_INTERVAL_MS = 5 * 60_000

let timer: ReturnType<typeof setInterval> | undefined

/** Now and then a list is walked without any notice, for what notices missed. */
export function startCatalogReconcile(): void {
  timer ??= setInterval(() => catalogSyncStates.forEach(reconcile), SWEEP_INTERVAL_MS)
}

export function stopCatalogReconcile(): void {
  clearInterval(timer)
  timer = undefined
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
