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
  /** Called when the window can be shown. */
  onLoaded: () => void
  /** Called when it is known which agents are still running. */
  onSnapshotsReady: () => void
}

/**
 * Updates the application store from the host, once the store has loaded its saved state. If this window
 * manages the running agents, it also ends those whose threads no window will show. Returns a function that
 * cancels the run, so that late answers change nothing.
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
    // Don't close agents of a host that also serves other clients. Such a host closes idle agents itself, and
    // those that wait for an answer or run background tasks must not end just because a window starts.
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
    // This window couldn't read which agents are running. Show the candidates of experiments as launching,
    // because their host starts them in any case.
    startTransition(() => setCandidateStatus('inactive', 'launching'))
  }
  setAutoResumeInactiveThreads(true)
  onSnapshotsReady()
  run.stops.push(readSnapshotsOnViewChange())
}

/**
 * Runs `act` once all experiments and their projects are loaded. A desktop window appears before it is
 * connected to its back end. Until then, missing data must not be treated as deleted.
 */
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

/**
 * Reads which threads other windows show, because the agents of these threads must keep running. Returns
 * false if this fails. No agent may be closed then.
 */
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

/**
 * Reads the state of the running agents again on every view change, because the agents of the threads now
 * shown may have continued unobserved.
 */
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

/**
 * Changes the status of threads that belong to a running experiment. Skips threads of paired hosts, because
 * those hosts report the status themselves.
 */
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
