import type { CatalogKind } from './owners.ts'
import {
  commitCatalogPage,
  pauseBeforePage,
  readCatalogPage,
  reportCatalogProtocolError,
  type PagePlace,
} from './pages.ts'
import {
  catalogSyncStates,
  createPass,
  depsOfState,
  scheduleWith,
  type CatalogPaintRecord,
  type CatalogPass,
} from './state.ts'

/*
 * A paint pass reads a host's projects or threads in the order that the user has arranged. It shows each page
 * immediately, applies the order at the end, and never removes anything.
 */

/** Reads a host's projects or threads again from the first page, in the order that the user has arranged. */
export function requestCatalogOrderRefresh(key: string, kind: CatalogKind): void {
  const state = catalogSyncStates.get(key)
  if (!state || !depsOfState(state)?.manualOrderConvergence) return
  state[kind].needsRepaint = true
  startCatalogPaintPass(key, kind)
}

export function startCatalogPaintPass(key: string, kind: CatalogKind): void {
  const state = catalogSyncStates.get(key)
  const deps = state && depsOfState(state)
  if (!deps || state[kind].isPainting) return
  if (kind === 'projects' && !deps.manualOrderConvergence) return
  const { attempt } = state
  const pass = createPass(state, deps, kind)
  pass.list.isPainting = true
  const run = async () => {
    try {
      await runCatalogPaintPass(pass)
    } catch (error) {
      reportCatalogProtocolError(pass, error)
    }
    pass.list.isPainting = false
    // Only one run is active at a time, so a run that was requested during this one didn't start. Start it
    // now.
    const isOwed = state.attempt !== attempt || (pass.list.needsRepaint && pass.isCurrent())
    if (isOwed) startCatalogPaintPass(key, kind)
  }
  scheduleWith(deps, run, 0)
}

export const orderGenerationOf = ({ deps, key, kind }: CatalogPass): number =>
  deps.manualOrderConvergence?.generation(key, kind) ?? 0

async function runCatalogPaintPass(pass: CatalogPass): Promise<void> {
  const { list } = pass
  while (pass.isCurrent()) {
    if (list.needsRepaint) {
      list.needsRepaint = false
      // The order is read again from the first page, so forget the position that the previous read had
      // reached. It must not be continued if the read below fails.
      list.paint = undefined
      await paintPage(pass, { generation: orderGenerationOf(pass), orderedIds: [] })
    } else if (list.paint?.cursor) {
      await paintPage(pass, list.paint)
    } else {
      if (list.paint) applyCatalogPaintOrder(pass, list.paint)
      if (!list.needsRepaint) return
    }
  }
}

async function paintPage(
  pass: CatalogPass,
  painted: PagePlace & Pick<CatalogPaintRecord, 'generation' | 'orderedIds'>,
): Promise<void> {
  const { deps, key, kind, list } = pass
  await pauseBeforePage()
  const sequence = deps.connectionSeq(key)
  const page = await deps.withClient(key, (client) => readCatalogPage(client, kind, 'page', painted))
  if (!pass.isCurrent() || list.needsRepaint) return
  commitCatalogPage(pass, page, sequence)
  const orderedIds = [...painted.orderedIds, ...page.ids]
  // A page whose cursor points to itself is treated as the last one.
  const cursor = page.nextCursor === painted.cursor ? null : page.nextCursor
  list.paint = { cursor, proof: page.proof, generation: painted.generation, orderedIds }
}

function applyCatalogPaintOrder(pass: CatalogPass, { orderedIds, generation }: CatalogPaintRecord): void {
  const { deps, key, kind, list } = pass
  const convergence = deps.manualOrderConvergence
  if (!convergence || orderedIds.length === 0) return
  const isStale =
    orderGenerationOf(pass) !== generation || convergence.apply(key, kind, orderedIds, generation) === 'stale'
  if (isStale) list.needsRepaint = true
}
