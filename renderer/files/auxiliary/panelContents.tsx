import { createDeferredComponent } from '../../shell/deferred/createDeferredComponent.tsx'
import { type ReactNode, useEffect } from 'react'
import { BrowserDockSlot } from '../../browser/BrowserDockSlot.tsx'
import { useBrowserDockStore } from '../../browser/stores/useBrowserDockStore.ts'
import { useBrowserTabsStore } from '../../browser/tabs/useBrowserTabsStore.ts'
import {
  DeferredDeviceWorkspace,
  DeferredDevTerminalPanel,
  DeferredGlobalTerminalPanel,
} from '../../shell/deferred/deferredFeatures.ts'
import { GitPanelContent } from '../../git/GitPanelContent.tsx'
import type { RightPanelTab } from '../../state/panels/panelState.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { SubAgentOverlay } from '../../thread-pane/sub-agents/SubAgentOverlay.tsx'
import { UsagePanel } from '../../usage/UsagePanel.tsx'
import { ThreadDocksOverview } from '../docks/ThreadDocksOverview.tsx'
import { FilesPanelContent } from '../FilesPanelContent.tsx'
import { ProjectNotesPanel } from '../notes/ProjectNotesPanel.tsx'
import { PortsPanel } from '../ports/PortsPanel.tsx'
import type { AuxiliaryPanelState } from './useAuxiliaryPanelState.ts'

const SideChatBody = createDeferredComponent(
  async () => (await import('../../thread-pane/side-chat/SideChatBody.tsx')).SideChatBody,
)

/**
 * Returns the content of each open tab, except those in the bottom panel. A side chat stays mounted while its
 * tab is closed, and the devices while they are in a separate window.
 */
export function panelContents(
  state: AuxiliaryPanelState,
  visible: boolean,
  /** The header's elements into which the tab with connected devices renders its title and its actions. */
  deviceHeader: Record<'title' | 'actions', Element | null>,
): Partial<Record<RightPanelTab, ReactNode>> {
  const {
    activeTab,
    split,
    isOpen,
    dockedTabs,
    gitContext,
    filesRoot,
    notesProjectId,
    thread,
    deviceThread,
    subAgent,
    sideChat,
  } = state
  const isShown = (tab: RightPanelTab) => visible && (tab === activeTab || tab === split?.tab)
  const has = (tab: RightPanelTab) => isOpen[tab] && !dockedTabs.includes(tab)
  const { setGitReviewContext } = usePanelStore.getState()
  return {
    git: has('git') && (
      <GitPanelContent gitPanelContext={gitContext} onClose={() => setGitReviewContext(null)} />
    ),
    files: has('files') && filesRoot && <FilesPanelContent rootContext={filesRoot} />,
    terminal:
      has('terminal') &&
      (state.isGlobalTerminal ? (
        <DeferredGlobalTerminalPanel visible={isShown('terminal')} />
      ) : (
        <DeferredDevTerminalPanel hideHeader visible={isShown('terminal')} />
      )),
    browser: has('browser') && <BrowserSlot isShown={isShown('browser')} />,
    notes: has('notes') && notesProjectId && (
      <ProjectNotesPanel key={notesProjectId} projectId={notesProjectId} />
    ),
    usage: has('usage') && <UsagePanel visible={isShown('usage')} />,
    ports: has('ports') && <PortsPanel />,
    devices: deviceThread && (
      <DeferredDeviceWorkspace
        key={deviceThread.id}
        threadId={deviceThread.id}
        visible={isShown('devices')}
        titleTarget={deviceHeader.title}
        actionsTarget={deviceHeader.actions}
      />
    ),
    docks: has('docks') && thread && (
      <ThreadDocksOverview key={thread.id} thread={thread} visible={isShown('docks')} />
    ),
    subagent: subAgent && (
      <SubAgentOverlay
        key={`${subAgent.threadId}:${subAgent.parentItemId}`}
        threadId={subAgent.threadId}
        parentItemId={subAgent.parentItemId}
        visible={isShown('subagent')}
      />
    ),
    sideChat: sideChat && (
      <SideChatBody key={sideChat.id} entry={sideChat} surface="panel" visible={isShown('sideChat')} />
    ),
  }
}

function BrowserSlot({ isShown }: { isShown: boolean }) {
  useEffect(() => {
    useBrowserDockStore.setState({ isShownInPanel: isShown })
    return () => useBrowserDockStore.setState({ isShownInPanel: false })
  }, [isShown])
  return <BrowserDockSlot extracted={useBrowserTabsStore((state) => state.extracted)} />
}
