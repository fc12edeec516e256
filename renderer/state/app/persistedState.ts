import type { Thread } from '../../contracts/records/threads/thread.ts'
import { mergeComposerSeeds } from '../drafts/composerSeed.ts'
import { mergeDraftContent } from '../drafts/draftContent.ts'
import { draftIdMap } from '../drafts/draftIdsOfProject.ts'
import { dedupeProjectsByLocation } from '../projects/mergeProjects.ts'
import { prunePendingThreadConfigs } from '../threads/pendingConfig.ts'
import { pendingGuiLaunches } from '../threads/pendingLaunches.ts'
import type { PendingThreads } from '../threads/pendingThread.ts'
import { preserveSessionConfigOptions, stripSessionConfigOptions } from '../threads/sessionConfigOptions.ts'
import { atRest } from '../threads/threadStatus.ts'
import { repairDuplicatePaneSlots } from '../view/paneLayout.ts'
import { keepShownPanesAlive } from '../view/shownThreads.ts'
import {
  homeView,
  isKnownView,
  isUntouchedHome,
  type SavedGroupLayout,
  type WorkspaceView,
} from '../view/workspaceView.ts'
import type { PathCaseOptions } from './env.ts'
import {
  type ProjectIdMap,
  remapGroupLayoutPaneIds,
  remapThreadProjectIds,
  remapViewProjectIds,
  renameRecordKeys,
} from './projectIds.ts'
import { withFields } from './recordKeys.ts'
import type { AppState, PersistedState } from './types.ts'

/* What the application store writes to disk, and how it restores a stored record. */

/** Older clients stored archived threads without the time of archiving. Adds it. */
export function migratePersistedAppState(saved: unknown): PersistedState {
  const state = (saved ?? {}) as PersistedState
  if (!Array.isArray(state.threads)) return state
  return { ...state, threads: state.threads.map(withArchiveTime) }
}

/**
 * Merges the stored record into the current state. Runs after every read, even without a record. What the
 * user has opened during the read stays open, and projects with the same folder are merged into one.
 */
export function mergePersistedAppState(
  stored: unknown,
  current: AppState,
  pathCaseOptions: PathCaseOptions,
): AppState {
  const saved = (stored ?? {}) as PersistedState & Partial<AppState>
  const hasCatalogue = saved.projects !== undefined || saved.threads !== undefined
  const { projects, duplicateIds } = dedupeProjectsByLocation(
    saved.projects ?? current.projects,
    pathCaseOptions,
  )
  const threads = hasCatalogue
    ? remapThreadProjectIds(mergeThreads(saved.threads, current), duplicateIds)
    : current.threads
  const isUntouched = isUntouchedHome(current.view)
  const view = repairView(saved.view && isUntouched && isKnownView(saved.view) ? saved.view : current.view)
  const merged: AppState = {
    ...current,
    projects,
    threads,
    view: remapViewProjectIds(view, duplicateIds),
    groupLayouts: mergeGroupLayouts(saved.groupLayouts, current.groupLayouts, duplicateIds),
    draftContents: renameRecordKeys(
      saved.draftContents ?? current.draftContents,
      draftIdMap(duplicateIds),
      mergeDraftContent,
    ),
    pendingDraftWorktreeSelections: renameRecordKeys(
      saved.pendingDraftWorktreeSelections ?? current.pendingDraftWorktreeSelections,
      duplicateIds,
    ),
    pendingComposerSeeds: renameRecordKeys(
      saved.pendingComposerSeeds ?? current.pendingComposerSeeds,
      duplicateIds,
      mergeComposerSeeds,
    ),
    draftContentDiscardRequests: renameRecordKeys(
      saved.draftContentDiscardRequests ?? current.draftContentDiscardRequests,
      duplicateIds,
    ),
    pendingByThreadId: prunePendingThreadConfigs(current.pendingByThreadId, threads),
    lastRuntimeConfigByThreadId: Object.fromEntries(threads.map(({ id, config }) => [id, config])),
  }
  const takesSavedDraft = saved.lastDraftProjectId && !current.lastDraftProjectId && isUntouched
  const lastDraft = takesSavedDraft ? saved.lastDraftProjectId : current.lastDraftProjectId
  merged.lastDraftProjectId = lastDraft
    ? (duplicateIds.get(lastDraft) ?? lastDraft)
    : merged.view.kind === 'draft'
      ? merged.view.projectId
      : null
  return { ...merged, ...keepShownPanesAlive(merged, []) }
}

/**
 * Returns a function that creates the record to store. It returns the same object as long as nothing in the
 * record has changed, because storage skips writing the same object again. Otherwise, each event from an
 * agent would cause a write.
 */
export function createAppStatePartializer(isBrowserHost: () => boolean): (state: AppState) => PersistedState {
  let source: Partial<AppState> | undefined
  let isForBrowser: boolean | undefined
  let record: PersistedState = {}
  return (state) => {
    const inBrowser = isBrowserHost()
    const isSame = source && sourceFields.every((field) => source?.[field] === state[field])
    if (isSame && isForBrowser === inBrowser) return record
    source = state
    isForBrowser = inBrowser
    record = inBrowser ? browserRecord(state) : desktopRecord(state)
    return record
  }
}

const sourceFields = [
  'projects',
  'threads',
  'view',
  'lastDraftProjectId',
  'groupLayouts',
  'provisioningWorktreeThreadIds',
  'pendingByThreadId',
] as const satisfies (keyof AppState)[]

/**
 * The record of a client that stores projects and threads itself. Threads whose worktree is still being
 * created are left out, since they couldn't continue after a reload.
 */
function browserRecord(state: AppState): PersistedState {
  const { projects, lastDraftProjectId, groupLayouts, provisioningWorktreeThreadIds: provisioning } = state
  return {
    projects,
    threads: state.threads
      .filter(({ id }) => !provisioning[id])
      .map((thread) => stripSessionConfigOptions(withoutOwnTurn(thread, state.pendingByThreadId))),
    view: showsThread(state.view, (id) => provisioning[id] === true) ? homeView : state.view,
    lastDraftProjectId,
    groupLayouts,
  }
}

/**
 * Resets a working thread to idle if the host hasn't confirmed its message. A reload loses that message, so
 * the thread would appear to work forever.
 */
function withoutOwnTurn(thread: Thread, pending: PendingThreads): Thread {
  const isOwn = thread.status === 'working' && pendingGuiLaunches(pending, thread.id).length > 0
  return isOwn ? withFields(thread, { ...atRest, activeTurnStartedAt: undefined }) : thread
}

/**
 * The record of a client whose host stores projects and threads. It omits views of remote hosts, which may be
 * unreachable at the next start.
 */
function desktopRecord(state: AppState): PersistedState {
  const { view, lastDraftProjectId, groupLayouts, provisioningWorktreeThreadIds: provisioning } = state
  const isRemoteProject = (projectId: string | null) =>
    state.projects.some(({ id, remoteServerId }) => id === projectId && remoteServerId)
  const remoteThreadIds = new Set(state.threads.flatMap((thread) => (thread.remoteServerId ? thread.id : [])))
  const isOutOfReach =
    (view.kind === 'draft' && isRemoteProject(view.projectId)) ||
    showsThread(view, (id) => remoteThreadIds.has(id) || provisioning[id] === true)
  return {
    view: isOutOfReach ? homeView : view,
    lastDraftProjectId: isRemoteProject(lastDraftProjectId) ? null : lastDraftProjectId,
    groupLayouts,
  }
}

function showsThread(view: WorkspaceView, test: (threadId: string) => boolean): boolean {
  return view.kind === 'thread' && view.panes.some(test)
}

/**
 * Merges stored threads into the current ones. Threads whose worktree is still being created, and the options
 * that live sessions offer, are never stored, so both are kept from the current state.
 */
function mergeThreads(saved: Thread[] | undefined, current: AppState): Thread[] {
  const live = new Map(current.threads.map((thread) => [thread.id, thread]))
  const threads = (saved ?? current.threads).map((stored) => {
    const thread = normalizeStoredThread(stored)
    const held = live.get(thread.id)
    return held ? preserveSessionConfigOptions(held, thread) : thread
  })
  const known = new Set(threads.map(({ id }) => id))
  const unsaved = current.threads.filter(
    ({ id }) => current.provisioningWorktreeThreadIds[id] && !known.has(id),
  )
  return unsaved.length > 0 ? [...unsaved, ...threads] : threads
}

function normalizeStoredThread(stored: Thread): Thread {
  const thread = withArchiveTime(stripSessionConfigOptions(stored))
  const done = thread.done ?? false
  return withFields(thread, { done, doneAt: done ? (thread.doneAt ?? thread.updatedAt) : undefined })
}

function withArchiveTime(thread: Thread): Thread {
  return thread.archived && !thread.archivedAt ? { ...thread, archivedAt: thread.updatedAt } : thread
}

function repairView(view: WorkspaceView): WorkspaceView {
  return view.kind === 'thread' ? repairLayout(view) : view
}

function repairLayout<T extends SavedGroupLayout>(layout: T): T {
  const paneLayout = layout.paneLayout && repairDuplicatePaneSlots(layout.paneLayout)
  return paneLayout === layout.paneLayout ? layout : { ...layout, paneLayout }
}

function mergeGroupLayouts(
  saved: Record<string, SavedGroupLayout> | undefined,
  current: Record<string, SavedGroupLayout>,
  duplicateIds: ProjectIdMap,
): Record<string, SavedGroupLayout> {
  const layouts = saved && Object.keys(current).length === 0 ? saved : current
  const entries = Object.entries(layouts).map(([id, layout]) => [id, repairLayout(layout)] as const)
  const isIntact = entries.every(([id, layout]) => layout === layouts[id])
  return remapGroupLayoutPaneIds(isIntact ? layouts : Object.fromEntries(entries), duplicateIds)
}
