import { notBuiltSlice } from '../app/slice.ts'
import type { PaneEdge, PaneLayoutTarget, PaneTarget } from './paneLayout.ts'
import { homeView, type SavedGroupLayout, type WorkspaceView } from './workspaceView.ts'

/** A conversation's wish to bring the next new prompts to its top. */
export type ChatScrollToPromptRequest = {
  /** The newest top-level user message when the request was made. */
  afterItemId: string | null
  remaining: number
}

export type ViewState = {
  view: WorkspaceView
  /** Project of the draft opened most recently. */
  lastDraftProjectId: string | null
  focusedPaneId: string | null
  /** Counts openings of a draft view. */
  draftVisit: number
  pendingComposerFocusThreadId: string | null
  /** A timeline scrolls to its bottom whenever its number rises. */
  chatScrollToBottomTokens: Record<string, number>
  chatScrollToPromptRequests: Record<string, ChatScrollToPromptRequest>
  /** The user message that a timeline keeps anchored at its top. */
  chatPromptAnchorIds: Record<string, string>
  /** The thread that a navigation is about to show. */
  pendingActiveThreadId: string | null
  groupLayouts: Record<string, SavedGroupLayout>
}

/** Selects which row of a view without a tree takes the pane. */
export type RowHint = number

export type ViewSlice = ViewState & {
  setFocusedPane: (paneId: string | null) => void
  requestComposerFocus: (threadId: string) => void
  clearComposerFocusRequest: (threadId: string) => void
  requestChatScrollToBottom: (threadId: string) => void
  requestChatScrollToPrompt: (threadId: string, accumulate?: boolean) => void
  clearChatPromptAnchor: (threadId: string) => void
  setPendingActiveThread: (threadId: string | null) => void

  openHome: () => void
  openPullRequests: () => void
  openSchedules: () => void
  openGitHubActions: (projectId?: string, runId?: string) => void
  openDraft: (projectId: string) => void
  moveDraft: (projectId: string) => void
  openDraftSideBySide: (projectId: string) => void
  openExperiment: (experimentId: string, projectId: string) => void
  closeGroupView: () => void

  openThread: (threadId: string) => void
  openThreadStandalone: (threadId: string) => void
  openThreadSideBySide: (threadId: string) => void
  openGroupView: (groupId: string) => void
  openGroupGrid: (groupId: string) => void

  replaceSecondPane: (threadId: string) => void
  replacePaneAtIndex: (threadId: string, index: number) => void
  replacePaneById: (threadId: string, targetPaneId: string) => void
  replacePaneId: (oldPaneId: string, newPaneId: string) => void
  insertPaneAtIndex: (threadId: string, index: number, rowHint?: RowHint) => void
  movePaneToIndex: (paneId: string, index: number, rowHint?: RowHint) => void
  splitPaneById: (threadId: string, targetPaneId: string, edge: PaneEdge) => void
  insertPaneAtLayoutTarget: (threadId: string, target: PaneLayoutTarget) => void
  movePaneToLayoutTarget: (paneId: string, target: PaneLayoutTarget | PaneTarget) => void
  swapPanes: (paneId: string, otherPaneId: string) => void
  reorderPanes: (paneId: string, otherPaneId: string, placement: 'before' | 'after') => void
  closePane: (paneId: string) => void
}

export function initialViewState(): ViewState {
  return {
    view: homeView,
    lastDraftProjectId: null,
    focusedPaneId: null,
    draftVisit: 0,
    pendingComposerFocusThreadId: null,
    chatScrollToBottomTokens: {},
    chatScrollToPromptRequests: {},
    chatPromptAnchorIds: {},
    pendingActiveThreadId: null,
    groupLayouts: {},
  }
}

export const createViewSlice = notBuiltSlice<ViewSlice>('workspace view actions', initialViewState)
