import { usePluginsStore } from '../../extensions/plugins/usePluginsStore.ts'
import { startTransition } from 'react'
import {
  getManagedExperimentAuthorityStatus,
  subscribeManagedExperimentAuthorityStatus,
} from '../../automation/experiments/authorityStatus.ts'
import { hydrateManagedExperimentState } from '../../automation/experiments/rootExperimentAuthority.ts'
import { getExperimentById, listExperiments } from '../app/useExperimentsStore.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { isActiveThreadStatus } from '../../contracts/records/threads/threadStatus.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { resumeDraftExperiments } from '../../drafts/experiment/resumeDraftExperiments.ts'
import { callHost, readBridge } from '../../runtime/bridge.ts'
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { replaceSideChatThreadIds } from '../app/sideChats.ts'
import { useAppStore } from '../app/store.ts'
import { getProject } from '../selectors/records.ts'
import { watchPrWatchStatus } from './prWatchStatus.ts'
import { reconcileExperimentWorktrees } from './reconcileExperimentWorktrees.ts'
import { reportHydrationFailure } from './reportHydrationFailure.ts'
import { threadWindowsRead } from './syncThreadWindows.ts'
import { candidateThreadIds, threadsToKeepRunning } from './threadsToKeepRunning.ts'
import { watchGonePanes } from './watchGonePanes.ts'
import { watchMergedPullRequests } from './watchMergedPullRequests.ts'
import { ensureDefaultWorkspaces } from '../../remote/rows/ensureDefaultWorkspaces.ts'
import { ensureThreadHistoryHydrated } from '../../threads/history/hydration.ts'
import { isManagedRootHost } from '../../remote/catalog/managedHost.ts'
import { setAutoResumeInactiveThreads } from '../../threads/actions/sessions/resumeThread.ts'

const ARCHIVED_THREADS_KEPT_DAYS = 30

type Progress = {
  /** The window can be shown. */
  onLoaded: () => void
  /** It is known which agents still run. */
  onSnapshotsReady: () => void
}

/**
 * Brings the application store in line with the host, once it has read its own record. A window that owns the agents'
 * runtimes also finds out which of them still run, and closes those that nobody will see. The answer undoes the run:
 * what still comes in then changes nothing.
 */
export function runAppHydration(isRuntimeOwner: boolean, progress: Progress): () => void {
  const run = { isCurrent: true, stops: [] as (() => void)[] }
  hydrate(isRuntimeOwner, progress, run).catch(reportHydrationFailure)
  return () => {
    run.isCurrent = false
    for (const stop of run.stops) stop()
    setAutoResumeInactiveThreads(false)
  }
}

type Run = { isCurrent: boolean; stops: (() => void)[] }

async function hydrate(isRuntimeOwner: boolean, { onLoaded, onSnapshotsReady }: Progress, run: Run) {
  const store = useAppStore.getState
  setAutoResumeInactiveThreads(false)
  const preserveHostOwnedRootRows = isManagedRootHost()
  const experimentsRead = preserveHostOwnedRootRows ? hydrateManagedExperimentState() : undefined
  if (isRuntimeOwner || isBrowserHost()) ensureDefaultWorkspaces().catch(reportHydrationFailure)
  if (isRuntimeOwner) {
    startTransition(() => {
      store().markThreadsInactiveOnLaunch({ preserveHostOwnedRootRows })
      if (!preserveHostOwnedRootRows) store().purgeStaleArchivedThreads(ARCHIVED_THREADS_KEPT_DAYS)
    })
  }
  await experimentsRead
  if (!run.isCurrent) return
  if (preserveHostOwnedRootRows)
    run.stops.push(
      onceExperimentsAreKnown(() => checkExperiments(isRuntimeOwner)),
      watchGonePanes(),
    )
  else leaveMissingExperiment()
  if (!isRuntimeOwner) {
    onLoaded()
    setAutoResumeInactiveThreads(true)
    onSnapshotsReady()
    return
  }

  run.stops.push(scheduleAutoArchive(), watchMergedPullRequests(), watchPrWatchStatus())
  const knownThreadIds = new Set(store().threads.map(({ id }) => id))
  const areSideChatsKnown = await readOtherWindows()
  if (!run.isCurrent) return
  const snapshotsRead = callHost('getThreadSnapshots')
  loadShownHistories()
  startTransition(onLoaded)
  void usePluginsStore.getState().load()

  try {
    const snapshots = await snapshotsRead
    if (!run.isCurrent) return
    const kept = threadsToKeepRunning(store().view, listExperiments())
    const known = new Set(store().threads.map(({ id }) => id))
    // A host that works on for other clients lets idle agents go by itself. What they ask, or run in the background,
    // must not end with the start of a window.
    const mayClose = areSideChatsKnown && !preserveHostOwnedRootRows
    for (const { threadId } of mayClose ? snapshots : []) {
      if (!known.has(threadId) || kept.has(threadId)) continue
      callHost('closeThread', { threadId }).catch(reportHydrationFailure)
    }
    startTransition(() => {
      store().reconcileRuntimeSnapshots(
        snapshots.filter(({ threadId }) => kept.has(threadId)),
        knownThreadIds,
        { preserveHostOwnedRootRows },
      )
    })
  } catch (error) {
    reportHydrationFailure(error)
    if (!run.isCurrent) return
    // The candidates of a running experiment are being started by the host, whatever this window could read.
    startTransition(() => setCandidateStatus('inactive', 'launching'))
  }
  setAutoResumeInactiveThreads(true)
  onSnapshotsReady()
  run.stops.push(readSnapshotsOnViewChange())
}

/** A desktop window shows before it is connected to its back end, and must not take what it lacks till then for gone. */
function onceExperimentsAreKnown(act: () => void): () => void {
  const stops = [subscribeManagedExperimentAuthorityStatus(check), useAppStore.subscribe(check)]
  const stop = () => stops.forEach((stopOne) => stopOne())
  function check(): void {
    const { status } = getManagedExperimentAuthorityStatus()
    if (status !== 'ready' && status !== 'unsupported') return
    if (listExperiments().some(({ projectId }) => !getProject(projectId))) return
    stop()
    act()
  }
  check()
  return stop
}

function checkExperiments(isRuntimeOwner: boolean): void {
  leaveMissingExperiment()
  reconcileExperimentWorktrees()
    .then(() => (isRuntimeOwner ? resumeDraftExperiments() : undefined))
    .catch(reportHydrationFailure)
}

function leaveMissingExperiment(): void {
  const { view, openHome } = useAppStore.getState()
  if (view.kind === 'experiment' && !getExperimentById(view.experimentId)) openHome()
}

/** Whether it is known which threads other windows show. Without that, no agent may be closed. */
async function readOtherWindows(): Promise<boolean> {
  try {
    const getSideChatThreadIds = readBridge()?.getSideChatThreadIds
    if (getSideChatThreadIds) replaceSideChatThreadIds(await getSideChatThreadIds())
    await threadWindowsRead()
    return true
  } catch (error) {
    reportHydrationFailure(error)
    return false
  }
}

function loadShownHistories(): void {
  const { threads, view } = useAppStore.getState()
  const kept = threadsToKeepRunning(view, listExperiments())
  for (const { id, presentationMode, status } of threads) {
    if (!kept.has(id) || presentationMode !== 'gui' || isActiveThreadStatus(status)) continue
    ensureThreadHistoryHydrated(id).catch(reportHydrationFailure)
  }
}

/** The view then shows threads whose agents may have moved on while nobody watched them. */
function readSnapshotsOnViewChange(): () => void {
  let latest: object | undefined
  const stop = useAppStore.subscribe(
    (state) => state.view,
    (view) => {
      latest = view
      refresh(() => latest === view).catch(reportHydrationFailure)
    },
  )
  return () => {
    latest = undefined
    stop()
  }
}

async function refresh(isWanted: () => boolean): Promise<void> {
  const snapshots = await callHost('getThreadSnapshots')
  if (!isWanted()) return
  const { updateThreadRuntime } = useAppStore.getState()
  for (const { threadId, ...update } of snapshots) updateThreadRuntime(threadId, update)
  setCandidateStatus('launching', 'inactive', new Set(snapshots.map(({ threadId }) => threadId)))
}

/** Paired hosts tell of their threads themselves; snapshots of this window's own host say nothing about them. */
function setCandidateStatus(
  from: Thread['status'],
  to: Thread['status'],
  except: ReadonlySet<string> = new Set(),
): void {
  const running = listExperiments().filter(({ status }) => status === 'running')
  const candidates = new Set(candidateThreadIds(running))
  const { threads, updateThreadRuntime } = useAppStore.getState()
  for (const { id, status, canResumeWithConfig, remoteServerId } of threads) {
    if (status !== from || remoteServerId || !candidates.has(id) || except.has(id)) continue
    updateThreadRuntime(id, { status: to, attention: 'none', canResumeWithConfig })
  }
}

const LONGEST_IDLE_WAIT_MS = 5000
const WAIT_WITHOUT_IDLE_CALLBACKS_MS = 2000

function scheduleAutoArchive(): () => void {
  const archive = () => {
    const days = useSharedSettingsStore.getState().autoArchiveDoneAfterDays
    if (isManagedRootHost() || days <= 0) return
    startTransition(() => useAppStore.getState().archiveOldDoneThreads(days))
  }
  if (typeof requestIdleCallback === 'undefined') {
    const timer = setTimeout(archive, WAIT_WITHOUT_IDLE_CALLBACKS_MS)
    return () => clearTimeout(timer)
  }
  const callback = requestIdleCallback(archive, { timeout: LONGEST_IDLE_WAIT_MS })
  return () => cancelIdleCallback(callback)
}
