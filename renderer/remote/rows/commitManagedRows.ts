import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { mergeCatalogRow } from '../../runtime/catalogSync/rows.ts'
import { setKey, withFields } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import { prunePendingThreadConfigs } from '../../state/threads/pendingConfig.ts'
import { runAsHostOriginated } from '../catalog/hostOriginated.ts'
import { overlayOptimisticPatch } from '../catalog/patches.ts'
import { absorbPendingProjectRows } from '../catalog/removalPendingProjects.ts'
import { applyManualOrder } from './applyManualOrder.ts'
import { closeThreadPanes } from './forgetRows.ts'
import { isLocalRow } from './localRows.ts'
import { mergeIncomingThreadRow } from './mergeIncomingThreadRow.ts'

/*
 * Rows of a desktop window's own back end, as they come page by page. Pages come often and mostly say what is known: a
 * row that stays the same keeps its object, and a page without news wakes nobody.
 */

/** `staleThreadIds`: this window has seen more of them than the page. */
export function commitManagedThreadRows(rows: readonly Thread[], staleThreadIds: ReadonlySet<string>): void {
  const incoming = new Map(
    rows.flatMap((row) =>
      staleThreadIds.has(row.id)
        ? []
        : [[row.id, overlayOptimisticPatch('thread', normalizeThreadRow(row))] as const],
    ),
  )
  if (incoming.size === 0) return
  const { threads: held, pendingThreadConfigByThreadId: pendingConfigs } = useAppStore.getState()
  const archivedIds: string[] = []
  /** Threads whose switch to another agent the host doesn't know yet. */
  const switchedIds = new Set<string>()
  const merged = mergeRows(held, incoming, (local, row) => {
    if (row.archived && !local.archived) archivedIds.push(row.id)
    const next = mergeIncomingThreadRow(local, row, pendingConfigs[row.id])
    if (next === local && row.agentKind !== local.agentKind) switchedIds.add(row.id)
    return next
  })
  runAsHostOriginated(() => {
    useAppStore.setState((state) => {
      let configs = state.lastRuntimeConfigByThreadId
      for (const { id, config } of incoming.values()) {
        if (!switchedIds.has(id) && !isSameData(configs[id], config)) configs = setKey(configs, id, config)
      }
      return {
        threads: merged,
        pendingThreadConfigByThreadId: prunePendingThreadConfigs(pendingConfigs, merged),
        lastRuntimeConfigByThreadId: configs,
      }
    })
    if (archivedIds.length > 0) closeThreadPanes(archivedIds)
  })
}

export function commitManagedProjectRows(rows: readonly Project[]): void {
  const incoming = new Map(
    absorbPendingProjectRows(rows).map((row) => [row.id, overlayOptimisticPatch('project', row)]),
  )
  if (incoming.size === 0) return
  const projects = mergeRows(useAppStore.getState().projects, incoming, (local, row) => {
    // A host may leave them out. Where it tells them, another window may have changed them.
    const mcpServers = row.mcpServers ?? local.mcpServers
    return mergeCatalogRow(local, mcpServers ? withFields(row, { mcpServers }) : row)
  })
  runAsHostOriginated(() => useAppStore.setState({ projects }))
}

export function applyLocalThreadOrder(rankedIds: readonly string[]): void {
  useAppStore.setState(({ threads }) => ({ threads: applyManualOrder(threads, isLocalRow, rankedIds) }))
}

export function applyLocalProjectOrder(rankedIds: readonly string[]): void {
  useAppStore.setState(({ projects }) => ({ projects: applyManualOrder(projects, isLocalRow, rankedIds) }))
}

/** New rows come last. The same list when no row changes. */
function mergeRows<Row extends { id: string; remoteServerId?: string }>(
  held: Row[],
  incoming: ReadonlyMap<string, Row>,
  merge: (local: Row, incoming: Row) => Row,
): Row[] {
  const heldIds = new Set<string>()
  const merged = held.map((local) => {
    const row = isLocalRow(local) ? incoming.get(local.id) : undefined
    if (isLocalRow(local)) heldIds.add(local.id)
    return !row || row === local ? local : merge(local, row)
  })
  const added = [...incoming.values()].filter(({ id }) => !heldIds.has(id))
  return added.length === 0 && merged.every((row, index) => row === held[index])
    ? held
    : [...merged, ...added]
}

/** Hosts leave out what says nothing, and older ones the times. */
function normalizeThreadRow(row: Thread): Thread {
  const done = row.done ?? false
  return withFields(row, {
    done,
    archivedAt: row.archived ? (row.archivedAt ?? row.updatedAt) : row.archivedAt,
    doneAt: done ? (row.doneAt ?? row.updatedAt) : row.doneAt,
  })
}
