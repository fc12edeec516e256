import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isHomeProject, type Project } from '../../contracts/records/project.ts'
import type { Thread } from '../../contracts/records/thread.ts'
import { mergeRowsById } from '../../runtime/catalogSync/rows.ts'
import { remoteProjectId } from '../../runtime/values/remoteIds.ts'
import type { AppState } from '../../state/app/types.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { prunePendingThreadConfigs } from '../../state/threads/pendingConfig.ts'
import { runAsHostOriginated } from '../catalog/hostOriginated.ts'
import { settlePendingRemoteProjects } from '../catalog/removalPendingProjects.ts'
import { findRemoteServer } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import { buildRemoteProjectRows } from './buildRemoteProjectRows.ts'
import { buildRemoteThreadRows } from './buildRemoteThreadRows.ts'
import { closeThreadPanes, forgetProjectLocally, forgetVisualThread } from './forgetRows.ts'
import { ports } from './ports.ts'
import { replaceHostRows } from './replaceHostRows.ts'
import { unconfirmedThreads } from './unconfirmedThreads.ts'

export interface RemoteRowsOptions {
  /** The rows are some of the host's; without it they are all it has, and others go. */
  partial?: boolean
  /** Host ids of threads whose rows here are newer. */
  preserveThreadIds?: ReadonlySet<string>
  /** Host ids of the threads that the host sent just now: only those may come back after they were deleted here. */
  servedThreadIds?: ReadonlySet<string>
}

/** Copies rows of a paired host, as the host sends them, into the application store. */
export function applyRemoteRows(
  connectionKey: string,
  projects?: readonly Project[],
  threads?: readonly Thread[],
  options: RemoteRowsOptions = {},
): void {
  // What changes now came from the host and is no choice of the user's.
  runAsHostOriginated(() => applyRows(connectionKey, projects, threads, options))
  if (projects) refreshGitStates(connectionKey)
}

function applyRows(
  key: string,
  projects: readonly Project[] | undefined,
  threads: readonly Thread[] | undefined,
  { partial = false, preserveThreadIds, servedThreadIds }: RemoteRowsOptions,
): void {
  const isOwn = (row: Project | Thread) => row.remoteServerId === key
  if (projects && !partial) {
    const present = new Set(projects.map(({ id }) => remoteProjectId(key, id)))
    for (const id of settlePendingRemoteProjects(key, present)) forgetProjectLocally(id)
  }

  const { excludedProjectIds, runtime } = remoteServers.getState()
  const excluded = new Set(excludedProjectIds[key])
  const isSynced = ({ id }: Project) => !excluded.has(id)
  const projectRows = projects && buildRemoteProjectRows(key, projects.filter(isSynced))

  const syncedIds = new Set(
    [...(runtime[key]?.projects ?? []), ...(projects ?? [])].flatMap((project) =>
      isSynced(project) ? project.id : [],
    ),
  )
  const isUnconfirmed = unconfirmedThreads(key, useAppStore.getState())
  const threadRows =
    threads &&
    buildRemoteThreadRows(
      key,
      threads.filter(({ projectId }) => syncedIds.has(projectId)),
      {
        preserveThreadIds,
        servedThreadIds,
        hostThreadIds: partial ? undefined : threads.map(({ id }) => id),
      },
    )

  if (!partial) {
    if (projectRows) forgetMissing(useAppStore.getState().projects.filter(isOwn), projectRows, forgetProject)
    if (threadRows) {
      const settled = useAppStore
        .getState()
        .threads.filter((thread) => isOwn(thread) && !isUnconfirmed(thread))
      const visualHostId = findRemoteServer(remoteServers.getState(), key)?.desktopId
      forgetMissing(settled, threadRows, ({ id, remoteId = id }) =>
        forgetVisualThread({ viewThreadId: id, hostThreadId: remoteId, visualHostId }),
      )
    }
  }

  const archivedBefore = new Map(useAppStore.getState().threads.map(({ id, archived }) => [id, archived]))
  useAppStore.setState((state) => {
    const patch: Partial<AppState> = {}
    if (projectRows) {
      patch.projects = partial
        ? (mergeRowsById(state.projects, projectRows) as Project[])
        : replaceHostRows(state.projects, isOwn, projectRows)
    }
    if (threadRows) {
      // What is left of the others are threads that the host may not know yet.
      const spared = unlessListed(state.threads.filter(isOwn), threadRows)
      patch.threads = partial
        ? (mergeRowsById(state.threads, threadRows) as Thread[])
        : replaceHostRows(state.threads, isOwn, [...spared, ...threadRows])
      patch.pendingThreadConfigByThreadId = prunePendingThreadConfigs(
        state.pendingThreadConfigByThreadId,
        patch.threads,
      )
    }
    return patch
  })
  const newlyArchived = (threadRows ?? []).filter(
    ({ id, archived }) => archived && archivedBefore.get(id) === false,
  )
  if (newlyArchived.length > 0) closeThreadPanes(newlyArchived.map(({ id }) => id))
}

const forgetProject = ({ id }: Project) => forgetProjectLocally(id)

function forgetMissing<Row extends { id: string }>(
  held: readonly Row[],
  rows: readonly Row[],
  forget: (row: Row) => void,
): void {
  unlessListed(held, rows).forEach(forget)
}

function unlessListed<Row extends { id: string }>(held: readonly Row[], rows: readonly Row[]): Row[] {
  const ids = new Set(rows.map(({ id }) => id))
  return held.filter(({ id }) => !ids.has(id))
}

function refreshGitStates(key: string): void {
  const { refreshProjectGitStatus } = ports
  if (!refreshProjectGitStatus || remoteServers.getState().runtime[key]?.status !== 'online') return
  const { statuses } = useGitStatusStore.getState()
  for (const project of useAppStore.getState().projects) {
    if (project.remoteServerId !== key || isHomeProject(project)) continue
    const status = statuses[project.id]
    // Without a repository on a forge, only the host itself changes what is known.
    if (status?.remoteInfo) ignoreFailure(refreshProjectGitStatus(project, 'poll', 'status'))
    else if (!status) ignoreFailure(refreshProjectGitStatus(project, 'manual', 'full'))
  }
}
