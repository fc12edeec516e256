import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { BoundedShellSnapshot, HostSnapshot } from '../../contracts/records/hosts/catalogPages.ts'
import type { GitSummary } from '../../contracts/records/git/gitStatus.ts'
import type { Workspace } from '../../contracts/records/projects/project.ts'
import { mergeRowsById, reconcileRowList, splitIncomingThreadRows } from '../../runtime/catalogSync/rows.ts'
import { adoptSnapshotSequence } from '../../runtime/connections/connectionSequences.ts'
import { applyRemoteGitSummaries } from '../../threads/events/applyRemoteGitSummaries.ts'
import { applyRemoteRows } from '../rows/applyRemoteRows.ts'
import { remoteServers } from '../servers/state.ts'
import { applyHostGitState } from './hostGitState.ts'
import { catalogChangeSequence, rowSequence } from './rowSequences.ts'
import { setHostRows } from './setHostRows.ts'
import { closeRemoteThread } from '../../threads/history/remote/closeRemoteThread.ts'

/** Applies a host's complete list of projects and threads, which may already be outdated. */
export function applySnapshot(
  key: string,
  snapshot: HostSnapshot,
  { generation, hasCatalogMoved }: { generation: number; hasCatalogMoved: () => boolean },
): { needsAnotherRead: boolean } {
  const host = remoteServers.getState().runtime[key]
  if (!host) return { needsAnotherRead: false } // The host was removed in the meantime.
  const { snapshotSeq } = snapshot
  const isSameEpoch = adoptSnapshotSequence(key, {
    sequence: snapshotSeq,
    generation,
    ...(snapshot.snapshotEpoch !== undefined && { epoch: snapshot.snapshotEpoch }),
  })
  // Projects or threads were added, moved or removed since the host created this list. So a thread that is
  // missing here may be new, and nothing is removed until the list is read again.
  const isOutdated = hasCatalogMoved() || (isSameEpoch && catalogChangeSequence(key) > snapshotSeq)
  // If a thread received events after the host created this list, keep the thread's local state, which is
  // newer. Its other changes are read later, with the next list.
  const { staleThreadIds } = splitIncomingThreadRows(snapshotSeq, snapshot.threads, host.threads, (id) =>
    isSameEpoch ? rowSequence(key, id) : undefined,
  )
  const held = new Map(host.threads.map((thread) => [thread.id, thread]))
  const incoming = snapshot.threads.map((row) => (staleThreadIds.has(row.id) ? held.get(row.id)! : row))
  const threads = join(host.threads, reconcileRowList(host.threads, incoming), isOutdated)
  const projects = join(host.projects, reconcileRowList(host.projects, snapshot.projects), isOutdated)
  setHostWorkspaces(key, snapshot.workspaces)
  setHostRows(key, { projects, threads })

  // Apply the list even if it is unchanged, since events and the user may have changed what is shown.
  applyRemoteRows(key, projects, threads, {
    partial: isOutdated,
    preserveThreadIds: staleThreadIds,
    servedThreadIds: new Set(snapshot.threads.map(({ id }) => id)),
  })
  applyGitState(key, snapshot)

  const { openThread } = remoteServers.getState()
  const isGone = openThread?.desktopId === key && !threads.some(({ id }) => id === openThread.threadId)
  if (threads !== host.threads && isGone) closeRemoteThread()
  return { needsAnotherRead: isOutdated || staleThreadIds.size > 0 }
}

/**
 * Applies everything that the host sent along with the first page of its projects and threads, such as its
 * workspaces. The projects and threads themselves are applied by the module `catalogSync`.
 */
export function applyBoundedSnapshot(key: string, page: BoundedShellSnapshot, generation: number): void {
  setHostWorkspaces(key, page.workspaces)
  adoptSnapshotSequence(key, {
    sequence: page.snapshotSeq,
    generation,
    ...(page.snapshotEpoch !== undefined && { epoch: page.snapshotEpoch }),
  })
  applyGitState(key, page)
}

/** Applies the git state of threads and projects, which some hosts send along with the list. */
export function applyGitState(key: string, snapshot: Record<string, unknown>): void {
  const { gitSummariesByThread, gitState } = snapshot
  if (gitSummariesByThread) applyRemoteGitSummaries(key, gitSummariesByThread as Record<string, GitSummary>)
  if (gitState) applyHostGitState(key, gitState)
}

function join<Row extends { id: string }>(
  held: readonly Row[],
  incoming: readonly Row[],
  keepsOthers: boolean,
): readonly Row[] {
  return keepsOthers ? mergeRowsById(held, incoming) : incoming
}

function setHostWorkspaces(key: string, workspaces: readonly Workspace[]): void {
  const { hostWorkspaces } = remoteServers.getState()
  if (isSameData(hostWorkspaces[key], workspaces)) return
  remoteServers.setState({ hostWorkspaces: { ...hostWorkspaces, [key]: workspaces } })
}
