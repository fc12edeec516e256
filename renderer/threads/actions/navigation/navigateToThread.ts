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
import { onNextPaint } from './onNextPaint.ts'
import { routeWindowNavigation } from './routeWindowNavigation.ts'
import { setActiveWorkspaceId } from '../../../remote/rows/activeWorkspace.ts'

export type NavigationOptions = {
  /** Brings the thread's workspace along. */
  switchWorkspace?: boolean
  /** Alone, instead of among the panes. Candidates of experiments always are, unless told otherwise. */
  standalone?: boolean
  /** False opens the thread to be read: its agent stays asleep. */
  reopenRuntime?: boolean
  focusComposer?: boolean
  /** Also when it has a window of its own, which is about to close. */
  inThisWindow?: boolean
}

type Opening = NavigationOptions & { threadId: string; viewBefore: WorkspaceView; isLatest: () => boolean }

let navigations = 0
/** Ends the conversation that is being opened, or was opened last. */
let leaveConversation: (() => void) | null = null

/**
 * Opens a thread. The press is drawn first, the view switches right after; whatever the user opens in between wins. The
 * agent of a sleeping thread wakes once its history is there, so that the user doesn't write into an empty one.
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
  else onNextPaint(() => showThread(opening) && wakeThread(opening))
}

/** For views that open something else than a thread. The answer tells whether nothing was opened since. */
export function beginThreadNavigation(): () => boolean {
  const isLatest = startNavigation()
  useAppStore.getState().setPendingActiveThread(null)
  return isLatest
}

function startNavigation(): () => boolean {
  leaveConversation?.()
  // It lies over what is opened now. Its tabs and what is typed there stay.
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
    cancelPaint()
    history.release()
    if (isLatest()) useAppStore.getState().setPendingActiveThread(null)
  }
  const stopWatching = useAppStore.subscribe((state) => {
    const isGone = !state.threads.some(({ id }) => id === threadId)
    const hasLeft = isShown ? !isPane(state, threadId) : state.view !== viewBefore
    if (isGone || hasLeft) leave()
  })
  const cancelPaint = onNextPaint(() => {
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
    () => undefined, // The conversation shows that its history is missing, and offers to try again.
  )
}

/** False when the user went somewhere else meanwhile. */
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
    // Only the user who chose what is there already wants its end. Any other one opens there, or where it was left.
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
