/*
 * Converts between the app's stores and the plain screen objects that a trail holds.
 * buildMobilePageState reads the panel, app, terminal, dialog and inner page stores into one
 * object. applyMobilePageState writes such an object back in a fixed order: terminals first, then
 * the view, then the panel fields. The number of covering dialogs is only read, and applying a
 * screen ignores it.
 */
import { openDialogs } from '../../frame/controls/closedByBack.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { PanelState } from '../../state/panels/panelState.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { selectFocusedPaneId } from '../../state/selectors/panes.ts'
import { projectsById, threadsById } from '../../state/selectors/records.ts'
import { shownPanes } from '../../state/view/viewPanes.ts'
import { beginThreadNavigation } from '../../threads/actions/navigation/navigateToThread.ts'
import { useInnerPageStore } from './innerPages.ts'
import type { MobilePageHistoryState, MobileView } from './pageState.ts'
import { useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'

/**
 * Returns the screen that the phone shows now, read from the stores. Contains only the fields that the
 * current page needs.
 */
export function buildMobilePageState(): MobilePageHistoryState {
  const panels = usePanelStore.getState()
  const { mobileUtilityPage: page, gitReviewContext: git, subAgentPanelContext: subagent } = panels
  const settingsSection = panels.settingsSection ?? panels.activeSettingsSection
  const view = currentView()
  const covers = openDialogs.count()
  const { inner } = useInnerPageStore.getState()
  // Fields without a value are mostly left out. Settings at level 2 over thread `t` with one
  // dialog open give covers 1, page `settings`, level 2 and the view of `t`, plus a section if one
  // is set. The inner level counts only if it belongs to the current page, since a level held for
  // another page would add wrong trail entries.
  return {
    ...(covers > 0 && { covers }),
    ...(page && { page }),
    ...(inner && inner.page === page && { level: inner.level }),
    ...(page === 'settings' && settingsSection && { settingsSection }),
    ...(page === 'githubActions' && { githubActionsContext: panels.githubActionsContext ?? undefined }),
    ...(page === 'projectSettings' && {
      projectSettingsId: panels.projectSettingsId ?? undefined,
      projectSettingsSection: panels.activeProjectSettingsSection ?? undefined,
    }),
    ...(page === 'workspace' &&
      git && { workspaceContext: { projectId: git.projectId, worktreePath: git.worktreePath } }),
    ...(page === 'terminal' && terminalScope()),
    ...(page === 'subagent' &&
      subagent && { subagentContext: { threadId: subagent.threadId, parentItemId: subagent.parentItemId } }),
    ...(view && { view }),
  }
}

/**
 * A null worktree becomes undefined here, because the history schema accepts text or nothing.
 * applyMobilePageState turns it back into null.
 */
function terminalScope(): Pick<MobilePageHistoryState, 'terminalContext'> {
  const { activeProjectId: projectId, activeWorktreePath } = useShellTabStore.getState()
  return projectId === null
    ? {}
    : { terminalContext: { projectId, worktreePath: activeWorktreePath ?? undefined } }
}

/**
 * Home is expressed as no view. Of a thread view with several panes, just the focused one is
 * recorded, and without a focused pane the result is the same as for home.
 */
function currentView(): MobileView | undefined {
  const state = useAppStore.getState()
  if (state.view.kind !== 'thread') return state.view.kind === 'home' ? undefined : state.view
  const threadId = selectFocusedPaneId(state)
  return threadId ? { kind: 'thread', threadId } : undefined
}

/** Updates the stores to show a screen, at once. If its thread or project no longer exists, shows home. */
export function applyMobilePageState(screen: MobilePageHistoryState): void {
  // Cancels a thread that is still opening, which would replace this screen.
  beginThreadNavigation()
  // Must be read before the panel store is updated below, which overwrites it. pageState needs it
  // to clean up after the page being left.
  const left = usePanelStore.getState().mobileUtilityPage
  const terminal = useShellTabStore.getState()
  const { terminalContext: folder } = screen
  if (left === 'terminal' && screen.page !== left) terminal.closePanel()
  // Reopen the folder's terminals, which were closed when the user left their page.
  else if (folder && !terminal.isOpen)
    terminal.openWorktreePanel(folder.projectId, folder.worktreePath ?? null)
  // The sub-agent's own thread takes precedence over the screen's view, so the page lies over the
  // thread it belongs to.
  const threadId = screen.subagentContext?.threadId
  openView(threadId ? { kind: 'thread', threadId } : screen.view)
  // Runs after openView, so these panel values have the last word. The update is merged, and
  // fields that pageState leaves out keep their current value.
  usePanelStore.setState((panels) => pageState(screen, panels, left))
}

function pageState(
  screen: MobilePageHistoryState,
  panels: PanelState,
  left: string | null,
): Partial<PanelState> {
  const { page = null, subagentContext, workspaceContext } = screen
  // The order of the spreads matters. Going from one sub-agent to another first clears the context
  // and then sets the new one; reversed, the panel would end up closed. Going from `workspace` to
  // `notes` clears the git and files fields, while staying on `workspace` replaces at most the
  // review context.
  return {
    mobileUtilityPage: page,
    settingsOpen: false,
    settingsSection: screen.settingsSection ?? null,
    settingsLevel: page === 'settings' ? (screen.level ?? null) : null,
    githubActionsContext:
      page === 'githubActions' ? (screen.githubActionsContext ?? panels.githubActionsContext) : null,
    projectSettingsId: screen.projectSettingsId ?? null,
    projectSettingsSection: screen.projectSettingsSection ?? null,
    ...(left === 'subagent' && { subAgentPanelContext: null, subAgentPanelOpen: false }),
    ...(subagentContext && {
      subAgentPanelContext: { ...subagentContext, projectLocation: null },
      subAgentPanelOpen: true,
    }),
    ...(left === 'workspace' &&
      page !== left && { gitOverlayOpen: false, gitReviewContext: null, filesPanelContext: null }),
    ...(workspaceContext && { gitReviewContext: workspaceContext }),
  }
}

function openView(view: MobileView | undefined): void {
  const app = useAppStore.getState()
  // A thread that already has a pane just gets the focus, which avoids opening it again. Other
  // threads, and the projects of drafts, must still exist, or the chain falls through to home.
  // Experiments are opened without such a check.
  if (view?.kind === 'thread' && shownPanes(app.view).includes(view.threadId))
    app.setFocusedPane(view.threadId)
  else if (view?.kind === 'thread' && threadsById(app.threads).has(view.threadId))
    app.openThread(view.threadId)
  else if (view?.kind === 'draft' && projectsById(app.projects).has(view.projectId))
    app.openDraft(view.projectId)
  else if (view?.kind === 'experiment') app.openExperiment(view.experimentId, view.projectId)
  else if (view?.kind === 'pullRequests' || view?.kind === 'schedules')
    useAppStore.setState({ view: { kind: view.kind } })
  else app.openHome()
}
