import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { mergeRowsById } from '../../runtime/catalogSync/rows.ts'
import { remoteProjectId } from '../../runtime/values/remoteIds.ts'
import { setOrDropAll } from '../../state/app/recordKeys.ts'
import type { AppState } from '../../state/app/types.ts'
import { refreshProjectGitStatus } from '../../state/git/status/refreshProjectGitStatus.ts'
import { draftIdsOfProject } from '../../state/drafts/draftIdsOfProject.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { prunePendingThreadConfigs } from '../../state/threads/pendingConfig.ts'
import { runAsHostOriginated } from '../catalog/hostOriginated.ts'
import { settlePendingRemoteProjects } from '../catalog/removalPendingProjects.ts'
import { findRemoteServer } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import { buildRemoteProjectRows } from './buildRemoteProjectRows.ts'
import { buildRemoteThreadRows } from './buildRemoteThreadRows.ts'
import { closeThreadPanes, forgetProjectLocally, forgetVisualThread } from './forgetRows.ts'
import { replaceHostRows } from './replaceHostRows.ts'
import { unconfirmedThreads } from './unconfirmedThreads.ts'

export interface RemoteRowsOptions {
  /**
   * Set if these are only some of the host's projects and threads. Otherwise, those that are missing here are
   * removed.
   */
  partial?: boolean
  /** Host ids of threads whose local state is newer than the host's list, so that it must be kept. */
  preserveThreadIds?: ReadonlySet<string>
  /**
   * Host ids of the threads in the host's latest answer. If the user has deleted a thread in this window, it
   * only reappears if it is one of these.
   */
  servedThreadIds?: ReadonlySet<string>
}

/** Copies the projects and threads of a paired host into the application store. */
export function applyRemoteRows(
  connectionKey: string,
  projects?: readonly Project[],
  threads?: readonly Thread[],
  options: RemoteRowsOptions = {},
): void {
  // Mark the changes as coming from the host, so that they aren't treated as the user's.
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
  const builtProjects = projects && buildRemoteProjectRows(key, projects.filter(isSynced))
  const projectRows = builtProjects?.rows

  const syncedIds = new Set(
    [...(runtime[key]?.projects ?? []), ...(projects ?? [])].flatMap((project) =>
      isSynced(project) ? project.id : [],
    ),
  )
  const isUnconfirmed = unconfirmedThreads(key, useAppStore.getState())
  const builtThreads =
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
  const threadRows = builtThreads?.rows

  if (projectRows && !partial) {
    for (const project of missingRows(useAppStore.getState().projects, isOwn, projectRows)) {
      const { id, remoteId = id } = project
      if (projects?.some((row) => row.id === remoteId)) stopShowing(id)
      else forgetProjectLocally(id, { removedElsewhere: project })
    }
  }
  const before = useAppStore.getState().threads
  const missing = threadRows && !partial ? missingRows(before, isOwn, threadRows) : []
  const spared = missing.filter(isUnconfirmed)
  if (missing.length > spared.length) {
    const visualHostId = findRemoteServer(remoteServers.getState(), key)?.desktopId
    for (const thread of missing) {
      const { id, remoteId = id } = thread
      if (spared.includes(thread)) continue
      // If the host still lists the thread, only its project was hidden in this client, so keep the draft.
      const keepsDraft = threads?.some((row) => row.id === remoteId) === true
      forgetVisualThread({ viewThreadId: id, hostThreadId: remoteId, visualHostId }, { keepsDraft })
    }
  }

  useAppStore.setState((state) => {
    const patch: Partial<AppState> = {}
    if (builtProjects) {
      const { rows, pendingEdits } = builtProjects
      patch.projects = partial
        ? (mergeRowsById(state.projects, rows) as Project[])
        : replaceHostRows(state.projects, isOwn, rows)
      patch.pendingEditsByProjectId = setOrDropAll(state.pendingEditsByProjectId, pendingEdits)
    }
    if (builtThreads) {
      const { rows, pending } = builtThreads
      patch.threads = partial
        ? (mergeRowsById(state.threads, rows) as Thread[])
        : replaceHostRows(state.threads, isOwn, [...spared, ...rows])
      patch.pendingByThreadId = prunePendingThreadConfigs(
        setOrDropAll(state.pendingByThreadId, pending),
        patch.threads,
      )
    }
    return patch
  })
  const wasOpen = ({ id }: Thread) => threadsById(before).get(id)?.archived === false
  const newlyArchived = (threadRows ?? []).filter((thread) => thread.archived && wasOpen(thread))
  if (newlyArchived.length > 0) closeThreadPanes(newlyArchived.map(({ id }) => id))
}

/** Returns the host's projects or threads in the store that its list no longer contains. */
function missingRows<Row extends Project | Thread>(
  held: readonly Row[],
  isOwn: (row: Row) => boolean,
  rows: readonly Row[],
): Row[] {
  const ids = new Set(rows.map(({ id }) => id))
  return held.filter((row) => isOwn(row) && !ids.has(row.id))
}

function refreshGitStates(key: string): void {
  if (remoteServers.getState().runtime[key]?.status !== 'online') return
  const { statuses } = useGitStatusStore.getState()
  for (const project of useAppStore.getState().projects) {
    if (project.remoteServerId !== key || isHomeProject(project)) continue
    const status = statuses[project.id]
    // Poll only repositories with a remote. For all others, the host reports every change itself.
    if (status?.remoteInfo) ignoreFailure(refreshProjectGitStatus(project, 'poll', 'status'))
    // This runs several times during start-up, but each project's full git status only has to be read once.
    else if (!status) ignoreFailure(refreshProjectGitStatus(project, 'initial', 'full'))
  }
}

/**
 * Hides a project that its host still has. Its drafts and those of its threads are kept, in case the project
 * is shown again.
 */
function stopShowing(projectId: string): void {
  const { threads, draftContents, threadDraftContents } = useAppStore.getState()
  const threadIds = threads.filter((thread) => thread.projectId === projectId).map(({ id }) => id)
  forgetProjectLocally(projectId, { keepsDrafts: true, isHidden: true })
  const only = <Content>(contents: Record<string, Content>, ids: readonly string[]) =>
    Object.fromEntries(Object.entries(contents).filter(([id]) => ids.includes(id)))
  useAppStore.setState((state) => ({
    draftContents: { ...state.draftContents, ...only(draftContents, draftIdsOfProject(projectId)) },
    threadDraftContents: { ...state.threadDraftContents, ...only(threadDraftContents, threadIds) },
  }))
}
