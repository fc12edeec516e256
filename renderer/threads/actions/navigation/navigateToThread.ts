import { startTransition } from 'react'
import { useAppStore } from '../../../state/app/store.ts'
import type { AppState } from '../../../state/app/types.ts'
import { useFileEditorStore } from '../../../state/files/useFileEditorStore.ts'
import { forgetPromptRequest } from '../../../state/view/scrollRequests.ts'
import type { WorkspaceView } from '../../../state/view/workspaceView.ts'
import { isHistoryHydrated } from '../../history/historyLoads.ts'
import { retainThreadHistory } from '../../history/retainThreadHistory.ts'
import { findExperimentByCandidateThread } from '../../../state/app/useExperimentsStore.ts'
import {
  holdAutoResume,
  isAutoResumeOn,
  releaseAutoResumeHold,
  resumeThread,
} from '../sessions/resumeThread.ts'
import { onNextFrame } from './onNextFrame.ts'
import { routeWindowNavigation } from './routeWindowNavigation.ts'
import { setActiveWorkspaceId } from '../../../remote/rows/activeWorkspace.ts'

export type NavigationOptions = {
  /** Switches to the thread's workspace, too. */
  switchWorkspace?: boolean
  /** Shows the thread alone instead of among the panes. Defaults to true for threads of an experiment. */
  standalone?: boolean
  /** False opens the thread for reading, without resuming its agent. */
  reopenRuntime?: boolean
  focusComposer?: boolean
  /**
   * Opens the thread in this window, even if it still has its own window. Set this when that window is about
   * to close.
   */
  inThisWindow?: boolean
}

type Opening = NavigationOptions & { threadId: string; viewBefore: WorkspaceView; isLatest: () => boolean }

let navigations = 0
/**
 * Cleans up after the conversation that was opened last: cancels its opening if that is still in progress,
 * and stops keeping its history in memory.
 */
let leaveConversation: (() => void) | null = null

/**
 * Opens a thread in the next frame, so that the pressed button is rendered first. If the user opens something
 * else before that, the thread isn't shown. An inactive agent is resumed once the history is loaded, so that
 * the user doesn't write into an empty thread.
 */
export function navigateToThread(threadId: string, options: NavigationOptions = {}): void {
  if (!options.inThisWindow && routeWindowNavigation({ kind: 'thread' }, threadId)) return
  const isLatest = startNavigation()
  releaseAutoResumeHold(threadId)
  const { threads, setPendingActiveThread } = useAppStore.getState()
  const thread = threads.find(({ id }) => id === threadId)
  if (thread && options.switchWorkspace) showWorkspaceOf(thread)
  setPendingActiveThread(threadId)
  const opening = { ...options, threadId, isLatest, viewBefore: useAppStore.getState().view }
  if (thread?.presentationMode === 'gui') openConversation(opening)
  else onNextFrame(() => showThread(opening) && wakeThread(opening))
}

/**
 * Call before opening something other than a thread. The returned function says whether that is still the
 * last thing that the user has opened.
 */
export function beginThreadNavigation(): () => boolean {
  const isLatest = startNavigation()
  useAppStore.getState().setPendingActiveThread(null)
  return isLatest
}

function startNavigation(): () => boolean {
  leaveConversation?.()
  // Hide the editor, because it would cover what the user opens. It keeps its tabs and unsaved text.
  if (useFileEditorStore.getState().overlayMode === 'modal')
    useFileEditorStore.getState().setOverlayMode(null)
  const own = ++navigations
  return () => navigations === own
}

function openConversation(opening: Opening): void {
  const { threadId, viewBefore, isLatest } = opening
  const history = retainThreadHistory(threadId)
  let isShown = false

  const leave = () => {
    if (leaveConversation === leave) leaveConversation = null
    stopWatching()
    cancelOpening()
    history.release()
    if (isLatest()) useAppStore.getState().setPendingActiveThread(null)
  }
  const stopWatching = useAppStore.subscribe((state) => {
    const isGone = !state.threads.some(({ id }) => id === threadId)
    const hasLeft = isShown ? !isPane(state, threadId) : state.view !== viewBefore
    if (isGone || hasLeft) leave()
  })
  const cancelOpening = onNextFrame(() => {
    isShown = true
    const isReady = isHistoryHydrated(threadId)
    if (!showThread(opening)) leave()
    else if (isReady) wakeThread(opening)
  })
  leaveConversation = leave

  history.ready.then(
    (isReady) => {
      if (isReady && isShown && isLatest() && isPane(useAppStore.getState(), threadId)) wakeThread(opening)
    },
    () => undefined, // The conversation shows the failure and offers a retry.
  )
}

/** Shows the thread. Returns false if the user has already navigated elsewhere. */
function showThread(opening: Opening): boolean {
  const { threadId, viewBefore, isLatest, reopenRuntime = true, focusComposer = true } = opening
  const state = useAppStore.getState()
  if (!isLatest()) return false
  if (state.view !== viewBefore) {
    state.setPendingActiveThread(null)
    return false
  }
  const isAlone = opening.standalone ?? findExperimentByCandidateThread(threadId) !== undefined
  startTransition(() => {
    if (!reopenRuntime) holdAutoResume(threadId)
    if (isAlone) state.openThreadStandalone(threadId)
    else state.openThread(threadId)
    state.setPendingActiveThread(null)
    if (focusComposer) state.requestComposerFocus(threadId)
    const thread = state.threads.find(({ id }) => id === threadId)
    if (thread?.presentationMode !== 'gui') return
    // Scroll to the end only if the user chose a thread that is already open. Any other thread opens at its
    // end or at its last position.
    if (isPane(state, threadId)) state.requestChatScrollToBottom(threadId)
    else useAppStore.setState((now) => forgetPromptRequest(now, threadId))
  })
  return true
}

function wakeThread({ threadId, reopenRuntime = true }: Opening): void {
  const thread = useAppStore.getState().threads.find(({ id }) => id === threadId)
  if (reopenRuntime && isAutoResumeOn() && thread?.status === 'inactive') resumeThread(threadId)
}

function showWorkspaceOf({ projectId, workspaceId }: AppState['threads'][number]): void {
  const project = useAppStore.getState().projects.find(({ id }) => id === projectId)
  const target = workspaceId ?? project?.workspaceId
  if (target) setActiveWorkspaceId(target)
}

function isPane({ view }: AppState, threadId: string): boolean {
  return view.kind === 'thread' && view.panes.includes(threadId)
}
