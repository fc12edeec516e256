/*
 * Connects the application store to the window it runs in, by supplying its clock, ids, path rules
 * and access to other stores. Loading this module also has an effect: the calls at the end
 * register listeners, which clean up after threads that are put away or forgotten, and record new
 * threads for the host. The listeners work through the same notices object that the store receives
 * in its environment.
 */
import { isSideChatOrThreadWindow, readBridge } from '../../runtime/bridge.ts'
import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { forgetRecentRuntimeWireInterest } from '../../runtime/interests.ts'
import { forgetClientThreadState } from '../../runtime/history/forgetClientThreadState.ts'
import { currentPlatform } from '../../runtime/values/platform.ts'
import { forgetThreadRuntimeCaches } from '../conversation/projection/projectionCache.ts'
import { forgetRowMeasurements } from '../conversation/projection/rowMeasurements.ts'
import { forgetLiveCrossagentMarks } from '../conversation/items/crossagentMarks.ts'
import { settleStaleSubAgents } from '../conversation/items/settleStaleSubAgents.ts'
import { getComposerDraftStore } from '../drafts/getComposerDraftStore.ts'
import { reportPersistenceFailure } from '../persistence/reportPersistenceFailure.ts'
import { useFollowUpQueueStore } from '../threads/followUpQueue.ts'
import { clearPendingHostThreadCreation, recordHostThreadCreation } from '../threads/hostThreadCreation.ts'
import type { AppEnv, PathCaseOptions } from './env.ts'
import { appNotices } from './notices.ts'

/**
 * Determines how paths are compared. On a Mac, paths that differ only in letter case name the same folder.
 */
export function currentPathCaseOptions(): PathCaseOptions {
  // The result applies to POSIX paths; platforms other than `darwin` compare them
  // case-sensitively.
  return { caseInsensitivePosix: currentPlatform() === 'darwin' }
}

/** The functions that the application store needs from its window. Tests pass others. */
export const windowEnv: AppEnv = {
  now: () => Date.now(),
  newId: () => crypto.randomUUID(),
  pathCaseOptions: currentPathCaseOptions,
  isBrowserHost,
  // If there is no bridge, the comparison is with undefined and gives false.
  followsMainView: () => readBridge()?.windowKind === 'quickComposer',
  showsOneThread: isSideChatOrThreadWindow,
  reportFailure: reportPersistenceFailure,
  composerDrafts: getComposerDraftStore,
  // The state is read at each call, so the action isn't captured when this module loads.
  setFollowUpQueue: (threadId, queue) => useFollowUpQueueStore.getState().setQueue(threadId, queue),
  settleStaleSubAgents,
  notices: appNotices,
}

// Putting a thread away triggers only this call here. The cleanups below wait until the thread is
// forgotten.
appNotices.threadPutAway.listen(forgetRecentRuntimeWireInterest)
appNotices.threadForgotten.listen(forgetClientThreadState)
appNotices.threadForgotten.listen(forgetThreadRuntimeCaches)
appNotices.threadForgotten.listen(forgetRowMeasurements)
// This function takes a test for ids rather than an id, so the thread's id is wrapped in one.
appNotices.threadForgotten.listen((threadId) => forgetLiveCrossagentMarks((id) => id === threadId))
appNotices.threadForgotten.listen(clearPendingHostThreadCreation)
appNotices.threadCreated.listen(({ id, worktreeProvisioning, suppressHostCreateIntent }) => {
  if (suppressHostCreateIntent) return
  // Each recorded creation gets a command id of its own. `isNewWorktree` is left out, not set to
  // false, when the thread has no `worktreeProvisioning`.
  recordHostThreadCreation(id, {
    commandId: crypto.randomUUID(),
    ...(worktreeProvisioning && { isNewWorktree: true }),
  })
})
