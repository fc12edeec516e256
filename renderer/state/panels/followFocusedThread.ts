import { useEffect, useRef } from 'react'
import { isHomeProjectId } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { projectConnectionKey } from '../../projects/machines/machine.ts'
import { isSameFolder } from '../../threads/actions/panels/closeFolderPanels.ts'
import { useAppStore } from '../app/store.ts'
import { makeFilesRootContext } from '../files/filesRoot.ts'
import { worktreeKey } from '../git/prKeys.ts'
import { useGitStatusStore } from '../git/useGitStatusStore.ts'
import { hasUnsavedFileEditorChanges } from '../files/hasUnsavedFileEditorChanges.ts'
import { useFileEditorStore } from '../files/useFileEditorStore.ts'
import { selectFocusedPaneId, selectFocusedProjectId, useFocusedPaneId } from '../selectors/panes.ts'
import { getProject, threadsById, useThread } from '../selectors/records.ts'
import type { RightPanelTab } from './panelState.ts'
import { usePanelStore } from './usePanelStore.ts'
import { type ShellTabs, useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'

/* Panels that show a project or worktree follow the focused thread, unless the user has pinned them. */

/** Switches a tab's panel to the folder of the focused thread, or to the project of a draft. */
export function syncRightPanelToFocusedThread(tab: RightPanelTab): void {
  const panels = usePanelStore.getState()
  if (!panels.rightPanelFollowsThread) return
  const thread = focusedThread()
  if (!thread) return leaveOtherProjects(tab)
  if (tab === 'devices') {
    const shownId = panels.deviceWorkspaceThreadId
    if (shownId !== null && shownId !== thread.id) panels.setDeviceWorkspaceThreadId(thread.id)
    return
  }
  if (tab === 'terminal') switchTerminalTo(thread)
  if (isHomeProjectId(thread.projectId)) return
  const shows = (context: object | null) => context !== null || isFolderThere(thread)
  if (tab === 'git' && panels.gitReviewAsPanel && shows(panels.gitReviewContext))
    showGitReviewPanelFor(thread)
  if (tab === 'files' && shows(panels.filesPanelContext)) switchFilesPanelTo(thread)
}

/**
 * Switches a tab of the right panel to the project of the focused draft, because nobody expects to commit,
 * edit or run commands in another project next to it. A tab that already shows a worktree of this project
 * isn't changed, because the draft may be about that worktree.
 */
function leaveOtherProjects(tab: RightPanelTab): void {
  const projectId = selectFocusedProjectId(useAppStore.getState())
  if (!projectId) return
  const folder = { projectId }
  if (tab === 'terminal' && useShellTabStore.getState().activeProjectId !== projectId)
    switchTerminalTo(folder)
  if (isHomeProjectId(projectId)) return
  const panels = usePanelStore.getState()
  const isElsewhere = (shown: { projectId: string } | null) => shown !== null && shown.projectId !== projectId
  if (tab === 'git' && panels.gitReviewAsPanel && isElsewhere(panels.gitReviewContext))
    showGitReviewPanelFor(folder)
  if (tab === 'files' && isElsewhere(panels.filesPanelContext)) switchFilesPanelTo(folder)
}

/**
 * If the terminal panel is at the bottom, switches it to the folder of the focused thread, provided that a
 * terminal is open in that folder. Otherwise, hides the panel if its terminals are on another machine than the
 * thread or draft: the project may be on both machines, and the user would run commands on the wrong one.
 */
export function useRightPanelThreadLock(): void {
  const followsThread = usePanelStore((state) => state.rightPanelFollowsThread)
  const paneId = useFocusedPaneId()
  const thread = useThread(paneId)
  const projectId = useAppStore(selectFocusedProjectId)
  const worktreePath = thread?.worktreePath
  const hasFolder = thread !== undefined && !isHomeProjectId(projectId)
  const lastKey = useRef<string | null>(null)

  useEffect(() => {
    if (!followsThread || projectId === null) {
      lastKey.current = null
      return
    }
    const key = JSON.stringify([paneId, projectId, worktreePath, hasFolder])
    if (key === lastKey.current) return
    lastKey.current = key
    const terminal = useShellTabStore.getState()
    const folder = { projectId, worktreePath }
    if (useSharedSettingsStore.getState().terminalPosition !== 'bottom') return
    if (hasFolder && hasTerminalIn(terminal, folder)) {
      const frame = requestAnimationFrame(() => scopeTerminal(terminal, folder))
      return () => cancelAnimationFrame(frame)
    }
    if (isOnOtherMachine(terminal.activeProjectId, projectId)) terminal.followThreads()
  }, [followsThread, paneId, projectId, worktreePath, hasFolder])
}

/**
 * Keeps a review on the folder of its thread if the review covers the window or fills a phone's page. The
 * thread may move to another folder while the review is open, even from another device.
 */
export function useReviewThreadLock(): void {
  const focusedId = useFocusedPaneId()
  const originId = usePanelStore((state) => state.gitReviewContext?.originComposerId)
  const [origin, focused] = [useThread(originId), useThread(focusedId)]
  const thread = origin ?? focused
  const { id, projectId, worktreePath } = thread ?? {}
  const last = useRef<ThreadFolder & Pick<Thread, 'id'>>(undefined)

  useEffect(() => {
    const before = last.current
    last.current = id === undefined || projectId === undefined ? undefined : { id, projectId, worktreePath }
    const folder = last.current
    if (!folder || !before || before.id !== id || isSameFolder(before, folder)) return
    const { gitReviewContext: shown, gitOverlayOpen, mobileUtilityPage, ...panels } = usePanelStore.getState()
    if (!shown || !isSameFolder(shown, before) || !(gitOverlayOpen || mobileUtilityPage === 'workspace'))
      return
    if (hasUnsavedFileEditorChanges()) return
    const { worktreePath: _left, ...context } = shown
    panels.setGitReviewContext({
      ...context,
      projectId: folder.projectId,
      ...(worktreePath && { worktreePath }),
    })
  }, [id, projectId, worktreePath])
}

type ThreadFolder = Pick<Thread, 'projectId' | 'worktreePath'>

/**
 * Whether the thread's folder is known to exist. A worktree is known once its git status has been read. A
 * thread may refer to its worktree for a while after the worktree was removed.
 */
export function isFolderThere(
  { projectId, worktreePath }: ThreadFolder,
  { worktreeStatuses } = useGitStatusStore.getState(),
): boolean {
  return !worktreePath || Object.hasOwn(worktreeStatuses, worktreeKey(projectId, worktreePath))
}

export function showGitReviewPanelFor({ projectId, worktreePath }: ThreadFolder): void {
  const { setGitReviewContext, setGitReviewAsPanel } = usePanelStore.getState()
  setGitReviewContext({ projectId, ...(worktreePath && { worktreePath }) })
  setGitReviewAsPanel(true)
}

/**
 * Shows a folder in both the files panel and the editor. If the editor has unsaved text, which it would lose,
 * both stay as they are. But a panel with the files of another machine then switches without the editor.
 */
function switchFilesPanelTo(folder: ThreadFolder & Partial<Pick<Thread, 'worktreeBranch'>>): void {
  const { projectId, worktreePath, worktreeBranch } = folder
  const project = getProject(projectId)
  if (!project) return
  const root = makeFilesRootContext(project, worktreePath, worktreeBranch)
  const shownId = usePanelStore.getState().filesPanelContext?.projectId
  if (!hasUnsavedFileEditorChanges()) useFileEditorStore.getState().setRootContext(root)
  else if (!isOnOtherMachine(shownId, projectId)) return
  usePanelStore.getState().setFilesPanelContext({
    projectId,
    projectName: root.projectName,
    rootLabel: root.rootLabel,
    ...(worktreePath && { worktreePath }),
  })
}

function isOnOtherMachine(shownId: string | null | undefined, projectId: string): boolean {
  const [shown, project] = [getProject(shownId ?? ''), getProject(projectId)]
  return Boolean(shown && project && projectConnectionKey(shown) !== projectConnectionKey(project))
}

function focusedThread(): Thread | undefined {
  const state = useAppStore.getState()
  return threadsById(state.threads).get(selectFocusedPaneId(state) ?? '')
}

function hasTerminalIn(
  { isOpen, source, tabs }: ShellTabs,
  { projectId, worktreePath }: ThreadFolder,
): boolean {
  const isHere = (tab: ShellTabs['tabs'][number]) =>
    tab.projectId === projectId && (tab.worktreePath ?? '') === (worktreePath ?? '')
  return isOpen && source !== 'global' && tabs.some(isHere)
}

/** Threads without a project leave the terminals as they are, unless those are on another machine. */
function switchTerminalTo(folder: ThreadFolder): void {
  const terminal = useShellTabStore.getState()
  const follows =
    !isHomeProjectId(folder.projectId) || isOnOtherMachine(terminal.activeProjectId, folder.projectId)
  if (terminal.isOpen && terminal.source === 'project' && follows) scopeTerminal(terminal, folder)
}

function scopeTerminal(terminal: ShellTabs, { projectId, worktreePath }: ThreadFolder): void {
  terminal.setPanelScope(projectId, worktreePath ?? null)
}
