/*
 * Keeps what the workspace shows and offers the actions that change it. Most actions let a helper
 * compute a patch from the current state and then apply it in one of three ways: with plain set,
 * with setKeepingSizes, which first carries the split sizes over to the new layout, or with
 * leaveFor, which first saves the layout of the group on screen. Split sizes are not part of this
 * state but lie in browser storage under pane ids, so they have to be moved while the old view can
 * still be read.
 */
import { dropKey } from '../app/recordKeys.ts'
import { type Slice, unchanged } from '../app/slice.ts'
import type { AppState } from '../app/types.ts'
import { usePanelStore } from '../panels/usePanelStore.ts'
import type { Placement } from '../projects/reorderIds.ts'
import * as arrange from './arrangePanes.ts'
import { closePane } from './closePane.ts'
import { saveActiveGroupLayout } from './groupView.ts'
import * as open from './openThreads.ts'
import type { PaneEdge, PaneLayoutTarget, PaneTarget } from './paneLayout.ts'
import { resolvePaneLayout } from './rowLayout.ts'
import { requestScrollToBottom, requestScrollToPrompt } from './scrollRequests.ts'
import { carrySplitSizes, renamePaneSizeKeys } from './splitSizes.ts'
import { homeView, type SavedGroupLayout, type WorkspaceView } from './workspaceView.ts'

/** A request to scroll the next new prompts to the top of a conversation. */
export type ChatScrollToPromptRequest = {
  /** The newest top-level user message when the scroll was requested. Newer ones are the new prompts. */
  afterItemId: string | null
  /**
   * How many new prompts are still to be scrolled to. Two accumulating requests in a row make it
   * 2.
   */
  remaining: number
}

export type ViewState = {
  view: WorkspaceView
  /** The project whose draft was opened most recently. */
  lastDraftProjectId: string | null
  /**
   * The id of a thread or of a draft pane. setFocusedPane stores it without checking that the pane
   * is on screen.
   */
  focusedPaneId: string | null
  /** Incremented whenever a draft view is opened, so that its composer gets the focus. */
  draftVisit: number
  /**
   * Stays set until it is cleared for the same thread or replaced by a later request.
   */
  pendingComposerFocusThreadId: string | null
  /** Keyed by thread. A conversation scrolls to its end whenever the number is incremented. */
  chatScrollToBottomTokens: Record<string, number>
  /**
   * Keyed by thread. Asking a conversation to scroll to its end drops its entry.
   */
  chatScrollToPromptRequests: Record<string, ChatScrollToPromptRequest>
  /** For each thread, the user message that the timeline keeps anchored at its top. */
  chatPromptAnchorIds: Record<string, string>
  /** The thread that a navigation is about to show. */
  pendingActiveThreadId: string | null
  /**
   * Keyed by group. Holds the arrangement in which a group was last left, so that it can be opened
   * that way again.
   */
  groupLayouts: Record<string, SavedGroupLayout>
}

/** Used when a pane is inserted at the border of two rows: the index of the row that it joins. */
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
  /**
   * Takes the old id first, whereas replacePaneById takes the new thread first and the pane to
   * replace second. Both are strings, so the compiler doesn't notice a mix-up.
   */
  replacePaneId: (oldPaneId: string, newPaneId: string) => void
  insertPaneAtIndex: (threadId: string, index: number, rowHint?: RowHint) => void
  /**
   * The index is a gap in the list as it was before the pane is taken out: moving the first of
   * four panes to 2 leaves it at position 1.
   */
  movePaneToIndex: (paneId: string, index: number, rowHint?: RowHint) => void
  splitPaneById: (threadId: string, targetPaneId: string, edge: PaneEdge) => void
  insertPaneAtLayoutTarget: (threadId: string, target: PaneLayoutTarget) => void
  movePaneToLayoutTarget: (paneId: string, target: PaneLayoutTarget | PaneTarget) => void
  swapPanes: (paneId: string, otherPaneId: string) => void
  reorderPanes: (paneId: string, otherPaneId: string, placement: Placement) => void
  closePane: (paneId: string) => void
}

/**
 * Builds new records on each call, so two stores don't share them.
 */
function initialViewState(): ViewState {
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

export const createViewSlice: Slice<ViewSlice> = (set, get) => {
  /** Applies a change after which the remaining panes should keep their proportions. */
  const setKeepingSizes = (patch: Partial<AppState>) => {
    // Must run before set, because get() still returns the old view here. If panes at 60 and 40
    // get a third neighbour in their split, the new one takes a third and the others share the
    // rest in proportion: 40, 26.7 and 33.3.
    if (patch.view) carrySplitSizes(layoutOf(get().view), layoutOf(patch.view))
    set(patch)
  }

  /** Saves the layout of the group on screen, before something else is shown. */
  const leaveFor = (patch: Partial<AppState>) =>
    set((state) => ({ groupLayouts: saveActiveGroupLayout(state), ...patch }))

  return {
    ...initialViewState(),

    setFocusedPane: (focusedPaneId) => set({ focusedPaneId }),
    requestComposerFocus: (threadId) => set({ pendingComposerFocusThreadId: threadId }),
    // Compares the ids first, so clearing the request of one thread can't cancel a newer one for
    // another.
    clearComposerFocusRequest: (threadId) =>
      set((state) =>
        state.pendingComposerFocusThreadId === threadId ? { pendingComposerFocusThreadId: null } : unchanged,
      ),
    requestChatScrollToBottom: (threadId) => set((state) => requestScrollToBottom(state, threadId)),
    requestChatScrollToPrompt: (threadId, accumulate = false) =>
      set((state) => requestScrollToPrompt(state, threadId, accumulate)),
    clearChatPromptAnchor: (threadId) =>
      set((state) => ({ chatPromptAnchorIds: dropKey(state.chatPromptAnchorIds, threadId) })),
    setPendingActiveThread: (pendingActiveThreadId) => set({ pendingActiveThreadId }),

    openHome: () => leaveFor({ view: homeView }),
    openPullRequests: () => leaveFor({ view: { kind: 'pullRequests' } }),
    openSchedules: () => leaveFor({ view: { kind: 'schedules' } }),
    // Changes only the panel store and leaves the view as it is. An id that is missing or empty is
    // left out of the context instead of being passed as undefined.
    openGitHubActions: (projectId, runId) =>
      usePanelStore
        .getState()
        .setGitHubActionsContext({ ...(projectId && { projectId }), ...(runId && { runId }) }),
    // Counts a visit even if this project's draft is already open, so its composer gets the focus
    // again.
    openDraft: (projectId) => leaveFor({ ...showDraft(projectId), draftVisit: get().draftVisit + 1 }),
    // Moving a draft that is on screen keeps the visit number, so the composer isn't focused
    // again. From any other view this counts as opening a draft.
    moveDraft: (projectId) => {
      const { view, draftVisit } = get()
      leaveFor({
        ...showDraft(projectId),
        draftVisit: view.kind === 'draft' ? draftVisit : draftVisit + 1,
      })
    },
    openExperiment: (experimentId, projectId) =>
      leaveFor({ view: { kind: 'experiment', experimentId, projectId } }),
    closeGroupView: () => {
      const { view } = get()
      // Does nothing unless a group is active, so threads shown without one stay open.
      if (view.kind === 'thread' && view.activeGroupId) leaveFor({ view: homeView })
    },

    openThread: (threadId) => {
      const state = get()
      // Inside the group on screen, the panes that stay keep their proportions. Otherwise nothing
      // is written to the stored sizes, and the new view uses those found under its own pane ids,
      // or equal shares.
      const apply = open.isOfShownGroup(state, threadId) ? setKeepingSizes : set
      apply(open.openThread(state, threadId))
    },
    openThreadStandalone: (threadId) => set(open.openThreadStandalone(get(), threadId)),
    openThreadSideBySide: (threadId) => setKeepingSizes(open.openThreadSideBySide(get(), threadId)),
    openDraftSideBySide: (projectId) => setKeepingSizes(open.openDraftSideBySide(get(), projectId)),
    // Uses plain set so that the group gets back the sizes stored for its own arrangement instead
    // of proportions carried over from the previous view.
    openGroupView: (groupId) => set(open.openGroupView(get(), groupId)),
    openGroupGrid: (groupId) => set(open.openGroupGrid(get(), groupId)),

    replaceSecondPane: (threadId) => set(arrange.replaceSecondPane(get(), threadId)),
    replacePaneAtIndex: (threadId, index) => set(arrange.replacePaneAtIndex(get(), threadId, index)),
    replacePaneById: (threadId, targetPaneId) => set(arrange.replacePaneById(get(), threadId, targetPaneId)),
    replacePaneId: (oldPaneId, newPaneId) => set(arrange.replacePaneId(get(), oldPaneId, newPaneId)),
    insertPaneAtIndex: (threadId, index, rowHint) =>
      setKeepingSizes(arrange.insertPaneAtIndex(get(), threadId, index, rowHint)),
    movePaneToIndex: (paneId, index, rowHint) =>
      setKeepingSizes(arrange.movePaneToIndex(get(), paneId, index, rowHint)),
    splitPaneById: (threadId, targetPaneId, edge) =>
      setKeepingSizes(arrange.splitPaneById(get(), threadId, targetPaneId, edge)),
    insertPaneAtLayoutTarget: (threadId, target) =>
      setKeepingSizes(arrange.insertPaneAtLayoutTarget(get(), threadId, target)),
    movePaneToLayoutTarget: (paneId, target) =>
      setKeepingSizes(arrange.movePaneToLayoutTarget(get(), paneId, target)),
    swapPanes: (paneId, otherPaneId) => {
      // Computed before any key is renamed. A patch without a view means that no panes were
      // swapped, so the stored sizes must stay as they are.
      const patch = arrange.swapPanes(get(), paneId, otherPaneId)
      // Sizes belong to positions but are stored by pane id, so rename their keys when two panes swap
      // positions.
      if (patch.view) {
        // Needs both directions, or a key could name one pane twice. With 70 and 30 stored for a,
        // b, the key becomes b, a and the left position keeps 70. The renaming covers every stored
        // arrangement that contains either pane, not just the one on screen.
        renamePaneSizeKeys(
          new Map([
            [paneId, otherPaneId],
            [otherPaneId, paneId],
          ]),
        )
      }
      set(patch)
    },
    reorderPanes: (paneId, otherPaneId, placement) =>
      set(arrange.reorderPanes(get(), paneId, otherPaneId, placement)),
    // Inside the arrow function, the name refers to the imported helper and not to this action, so
    // it doesn't call itself.
    closePane: (paneId) => set(closePane(get(), paneId)),
  }
}

/**
 * Sets the view and the last draft project together so that they agree. Callers add the visit
 * number themselves.
 */
function showDraft(projectId: string): Partial<AppState> {
  return { view: { kind: 'draft', projectId }, lastDraftProjectId: projectId }
}

/**
 * Resolves a tree even for views that only have a list of panes or rows, so their sizes can be
 * carried over too. Other views give null, which leaves nothing to carry.
 */
function layoutOf(view: WorkspaceView) {
  return view.kind === 'thread' ? resolvePaneLayout(view) : null
}
