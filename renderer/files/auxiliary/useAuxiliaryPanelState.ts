/*
 * Gathers the state of the side panel from several stores and derives what its tab strip and
 * content need. It first works out which tabs are open, then the active tab from that, then the
 * folder (target) that the active tab stands for, and last which tabs are listed. A tab can be
 * listed while it is closed, and selectPanelTab uses isOpen and target to open it. The folders of
 * git and files are remembered after closing, so they can be opened again in the same place.
 */
import { useMemo, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { isHomeProjectId } from '../../contracts/records/projects/project.ts'
import {
  selectBrowserBridgeClientServer,
  selectBrowserPanelAvailable,
} from '../../remote/browserClient/selectBoundServer.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useThreadFileOutputs } from '../../state/docks/threadFileOutputs.ts'
import { resolveFilesRootContext } from '../../state/files/filesRoot.ts'
import { useBottomPanelDockSlots } from '../../state/panels/bottomDocks.ts'
import type { PanelState, RightPanelTab } from '../../state/panels/panelState.ts'
import { useThreadDocksHaveContent } from '../../state/panels/panelVisibility.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useThreadMediaCount } from '../../timeline/media/collection/threadMedia.ts'
import { selectFocusedProjectId, useFocusedPaneId } from '../../state/selectors/panes.ts'
import { useThread } from '../../state/selectors/records.ts'
import { useSideChatPanelStore } from '../../thread-pane/side-chat/useSideChatPanelStore.ts'
import { currentTarget, effectiveTab, type PanelTarget } from './effectiveTab.ts'
import { useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'

/**
 * Derived from the hook, so a field added to its result is at once available to selectPanelTab.
 */
export type AuxiliaryPanelState = ReturnType<typeof useAuxiliaryPanelState>

/**
 * The order of the buttons in the strip. A tab that is missing here is never listed, even if it is
 * open.
 */
const STRIP_ORDER: readonly RightPanelTab[] = [
  'git',
  'files',
  'terminal',
  'browser',
  'notes',
  'usage',
  'ports',
  'devices',
  'docks',
  'subagent',
  'sideChat',
]

/**
 * Select only the state that this panel shows. Otherwise it would also render, and cause a delay, whenever
 * another view opens.
 */
const selectOwnState = (panels: PanelState) => ({
  browserPanelOpen: panels.browserPanelOpen,
  deviceWorkspaceDetached: panels.deviceWorkspaceDetached,
  deviceWorkspaceThreadId: panels.deviceWorkspaceThreadId,
  filesPanelContext: panels.filesPanelContext,
  gitReviewAsPanel: panels.gitReviewAsPanel,
  gitReviewContext: panels.gitReviewContext,
  notesPanelOpen: panels.notesPanelOpen,
  portsPanelOpen: panels.portsPanelOpen,
  rightPanelSplit: panels.rightPanelSplit,
  rightPanelTab: panels.rightPanelTab,
  sideChatPanelOpen: panels.sideChatPanelOpen,
  subAgentPanelContext: panels.subAgentPanelContext,
  usagePanelOpen: panels.usagePanelOpen,
})

/** Returns the available tabs, which of them are open, their content and the selected one. */
export function useAuxiliaryPanelState(includeTerminal: boolean) {
  // The selector builds a new object on each call. The shallow comparison keeps the old one while
  // no field has changed; otherwise every change in the store would count as new state.
  const panels = usePanelStore(useShallow(selectOwnState))
  const projects = useAppStore((state) => state.projects)
  const thread = useThread(useFocusedPaneId())
  const threadId = thread?.id ?? null
  const deviceThread = useThread(panels.deviceWorkspaceThreadId)
  const terminal = useShellTabStore(
    useShallow(({ isOpen, source, activeProjectId, activeWorktreePath }) => ({
      isOpen,
      source,
      activeProjectId,
      activeWorktreePath,
    })),
  )
  // A side chat belongs to the thread it was started from, so it disappears from the panel while
  // another thread is focused.
  const sideChat = useSideChatPanelStore(({ entry }) => (entry?.source.id === threadId ? entry : null))
  const subAgentContext =
    panels.subAgentPanelContext?.threadId === threadId ? panels.subAgentPanelContext : null
  // The context alone isn't enough: the tab counts as open only while the sub-agent's parent item
  // is among the thread's runtime items.
  const hasSubAgentItem = useAppStore(({ runtimeItemsByIdByThread: items }) =>
    Boolean(subAgentContext && items[subAgentContext.threadId]?.[subAgentContext.parentItemId]),
  )
  const subAgent = hasSubAgentItem ? subAgentContext : null
  const docksHaveContent = useThreadDocksHaveContent()
  const outputCount = useThreadMediaCount(threadId) + useThreadFileOutputs(threadId).length
  // The client's own capability is enough. Otherwise a remote server has to provide the browser,
  // so this is evaluated again when the state of the servers changes.
  const hasBrowser = remoteServers(
    (state) => hasClientCapability('nativeBrowserWebContents') || selectBrowserPanelAvailable(state),
  )
  const hasPorts = remoteServers(
    (state) => hasClientCapability('nativeShell') || selectBrowserBridgeClientServer(state) !== undefined,
  )
  const { left, right } = useBottomPanelDockSlots()
  // Drops empty slots: with "git" on the left and nothing on the right, the result is just "git".
  const dockedTabs = [left, right].flatMap((tab) => tab ?? [])

  // A review that isn't shown as a panel leaves the git tab closed, even though its context is
  // set.
  const gitContext = panels.gitReviewAsPanel ? panels.gitReviewContext : null
  // Only the folder is remembered. Whether the tab is open is read from the store's own context
  // below, or a closed tab would stay open forever.
  const filesContext = useLastKnown(panels.filesPanelContext)
  const filesRoot = useMemo(() => resolveFilesRootContext(filesContext, projects), [filesContext, projects])
  const isOpen: Record<RightPanelTab, boolean> = {
    git: gitContext !== null,
    files: panels.filesPanelContext !== null,
    terminal: includeTerminal && terminal.isOpen,
    browser: hasBrowser && panels.browserPanelOpen,
    notes: panels.notesPanelOpen,
    usage: panels.usagePanelOpen,
    ports: hasPorts && panels.portsPanelOpen,
    devices: deviceThread !== undefined && !panels.deviceWorkspaceDetached,
    docks: docksHaveContent || outputCount > 0,
    subagent: subAgent !== null,
    sideChat: sideChat !== null && panels.sideChatPanelOpen,
  }
  // Needs the finished isOpen. The code below uses this tab and not the stored rightPanelTab, as
  // the two can differ.
  const activeTab = effectiveTab(panels.rightPanelTab, {
    includeTerminal,
    dockedTabs,
    isOpen,
    docksHaveContent,
  })

  const isGlobalTerminal = terminal.source === 'global'
  // A global terminal belongs to no project, so it has no folder that other tabs could take over.
  const terminalTarget: PanelTarget | undefined =
    !isGlobalTerminal && terminal.activeProjectId
      ? { projectId: terminal.activeProjectId, worktreePath: terminal.activeWorktreePath }
      : undefined
  const focusedProjectId = useAppStore(selectFocusedProjectId)
  // Git and files offer their last known folder, but the terminal only its present one.
  const target = currentTarget(activeTab, {
    git: useLastKnown(gitContext),
    files: filesRoot,
    terminal: terminalTarget,
  })
  // Notes need a project: the focused one, else that of the panel's folder, else the first in the
  // list. Without any project, the notes tab isn't listed.
  const notesProjectId = focusedProjectId ?? target?.projectId ?? projects[0]?.id
  const hasFolder = !isHomeProjectId(target?.projectId)
  // Starts from isOpen and then replaces the tabs that can be listed while closed. Only docks and
  // subagent keep their value, so they are listed just while they have something to show. Git and
  // files are left out for the home project, even if they are open.
  const isListed: Record<RightPanelTab, boolean> = {
    ...isOpen,
    git: hasFolder,
    files: hasFolder,
    terminal: includeTerminal,
    browser: hasBrowser,
    notes: notesProjectId !== undefined,
    usage: true,
    ports: hasPorts,
    devices: Boolean(thread ?? deviceThread),
    sideChat: sideChat !== null,
  }
  // A tab can't be in the split and docked at the bottom at once. The stored split isn't changed,
  // so it returns when the tab leaves the dock.
  const split =
    panels.rightPanelSplit && !dockedTabs.includes(panels.rightPanelSplit.tab) ? panels.rightPanelSplit : null

  return {
    tabs: STRIP_ORDER.filter((tab) => isListed[tab]),
    activeTab,
    split,
    isOpen,
    dockedTabs,
    target,
    terminalTarget,
    isGlobalTerminal,
    gitContext,
    filesRoot,
    notesProjectId,
    thread,
    deviceThread,
    subAgent,
    sideChat,
  }
}

/** Remembers the last content of a tab, for when the user opens it again. */
function useLastKnown<Value>(value: Value | null): Value | null {
  const [last, setLast] = useState(value)
  // Setting state while rendering is allowed here because the condition ends it: the next render
  // finds value equal to last. The comparison is by identity, so callers must pass a stable
  // object; a new one on each render would loop. Null never replaces what is remembered: after A
  // and then null, the result is still A.
  if (value !== null && value !== last) setLast(value)
  return value ?? last
}
