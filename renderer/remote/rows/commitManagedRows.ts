import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { mergeCatalogRow } from '../../runtime/catalogSync/rows.ts'
import { setKey, setOrDrop, withFields } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import { overlayOptimisticPatch } from '../../state/app/pendingEdits.ts'
import { mergeIncomingThreadRow } from '../../state/threads/mergeIncomingThreadRow.ts'
import { prunePendingThreadConfigs } from '../../state/threads/pendingConfig.ts'
import { runAsHostOriginated } from '../catalog/hostOriginated.ts'
import { absorbPendingProjectRows } from '../catalog/removalPendingProjects.ts'
import { applyManualOrder } from './applyManualOrder.ts'
import { closeThreadPanes } from './forgetRows.ts'
import { isLocalRow } from './localRows.ts'

/*
 * Commits projects and threads of a desktop window's own back end, page by page. Most pages contain nothing
 * new, so unchanged records stay the same objects, and a page without changes doesn't notify any subscriber.
 */

/**
 * Stores threads that the window's own back end has listed. For those in `staleThreadIds`, this window
 * already has newer data than `rows`.
 */
export function commitManagedThreadRows(rows: readonly Thread[], staleThreadIds: ReadonlySet<string>): void {
  const incoming = rows.filter(({ id }) => !staleThreadIds.has(id)).map(normalizeThreadRow)
  if (incoming.length === 0) return
  const state = useAppStore.getState()
  let { pendingByThreadId, lastRuntimeConfigByThreadId: configs } = state
  const archivedIds: string[] = []
  const threads = mergeRows(state.threads, incoming, (local, row) => {
    const { thread, pending } = mergeIncomingThreadRow({ ...state, pendingByThreadId }, local, row)
    pendingByThreadId = pending
    if (local && thread.archived && !local.archived) archivedIds.push(row.id)
    // If the agents differ, the user has selected another agent and the host hasn't applied that yet, so the
    // host's configuration is outdated.
    const isOfSameAgent = thread.agentKind === row.agentKind
    if (isOfSameAgent && !isSameData(configs[row.id], row.config))
      configs = setKey(configs, row.id, row.config)
    return thread
  })
  runAsHostOriginated(() => {
    useAppStore.setState({
      threads,
      pendingByThreadId: prunePendingThreadConfigs(pendingByThreadId, threads),
      lastRuntimeConfigByThreadId: configs,
    })
    if (archivedIds.length > 0) closeThreadPanes(archivedIds)
  })
}

export function commitManagedProjectRows(rows: readonly Project[]): void {
  const incoming = absorbPendingProjectRows(rows)
  if (incoming.length === 0) return
  const state = useAppStore.getState()
  let pendingEdits = state.pendingEditsByProjectId
  const projects = mergeRows(state.projects, incoming, (local, told) => {
    const { row, edits } = overlayOptimisticPatch(pendingEdits[told.id], told)
    pendingEdits = setOrDrop(pendingEdits, told.id, edits)
    // Hosts may omit a project's MCP servers. In this case, keep the known ones. Otherwise use the host's,
    // which may have been changed in another window.
    const mcpServers = row.mcpServers ?? local?.mcpServers
    return mergeCatalogRow(local, mcpServers ? withFields(row, { mcpServers }) : row)
  })
  runAsHostOriginated(() => useAppStore.setState({ projects, pendingEditsByProjectId: pendingEdits }))
}

export function applyLocalThreadOrder(rankedIds: readonly string[]): void {
  useAppStore.setState(({ threads }) => ({ threads: applyManualOrder(threads, isLocalRow, rankedIds) }))
}

export function applyLocalProjectOrder(rankedIds: readonly string[]): void {
  useAppStore.setState(({ projects }) => ({ projects: applyManualOrder(projects, isLocalRow, rankedIds) }))
}

/** Merges rows into the list, with new ones at the end. Returns the same list if nothing changes. */
function mergeRows<Row extends { id: string; remoteServerId?: string }>(
  held: Row[],
  rows: readonly Row[],
  merge: (local: Row | undefined, incoming: Row) => Row,
): Row[] {
  const incoming = new Map(rows.map((row) => [row.id, row]))
  const merged = held.map((local) => {
    const row = isLocalRow(local) ? incoming.get(local.id) : undefined
    if (isLocalRow(local)) incoming.delete(local.id)
    return !row || row === local ? local : merge(local, row)
  })
  return incoming.size === 0 && merged.every((row, index) => row === held[index])
    ? held
    : [...merged, ...[...incoming.values()].map((row) => merge(undefined, row))]
}

/** Adds fields that hosts omit if they have the default value, and timestamps that older hosts don't send. */
function normalizeThreadRow(row: Thread): Thread {
  const done = row.done ?? false
  return withFields(row, {
    done,
    archivedAt: row.archived ? (row.archivedAt ?? row.updatedAt) : row.archivedAt,
    doneAt: done ? (row.doneAt ?? row.updatedAt) : row.doneAt,
  })
}
