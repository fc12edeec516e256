import { useEffect, useState } from 'react'
import { TrackedSurface } from '../shell/analytics/SurfaceTracking.tsx'
import { HoldChildrenWhileHidden } from '../shell/chrome/PanelActivity.tsx'
import { usePanelStore } from '../state/panels/usePanelStore.ts'
import { closeRightPanel } from '../threads/actions/panels/rightPanel.ts'
import { AuxiliaryPanelFrame } from './auxiliary/AuxiliaryPanelFrame.tsx'
import { panelContents } from './auxiliary/panelContents.tsx'
import { conversationLineOf, PanelActions, PanelTitle } from './auxiliary/PanelHeader.tsx'
import { selectPanelTab } from './auxiliary/selectPanelTab.ts'
import { useAuxiliaryPanelState } from './auxiliary/useAuxiliaryPanelState.ts'
import { useFollowFocusedThread } from './auxiliary/useFollowFocusedThread.ts'
import { useShellTabStore } from '../terminal/shell/useShellTabStore.ts'

/** The tabbed panel beside the panes, with tools for the focused thread and its project. */
export function ProjectAuxiliaryPanel({
  includeTerminal,
  visible,
}: {
  includeTerminal: boolean
  visible: boolean
}) {
  const state = useAuxiliaryPanelState(includeTerminal)
  useFollowFocusedThread(visible ? state.activeTab : null, state)
  useFollowFocusedThread(visible && state.split ? state.split.tab : null, state)

  // If the requested tab is empty, the panel shows the git changes instead. Store that tab as the requested
  // one, so that the shortcut for the git changes closes the panel, as it does for any visible tab.
  const requestedTab = usePanelStore((panels) => panels.rightPanelTab)
  const fellBackToGit = visible && state.isOpen.git && state.activeTab === 'git' && requestedTab !== 'git'
  useEffect(() => {
    if (fellBackToGit) usePanelStore.getState().setRightPanelTab('git')
  }, [fellBackToGit])

  const [deviceTitle, setDeviceTitle] = useState<Element | null>(null)
  const [deviceActions, setDeviceActions] = useState<Element | null>(null)

  function close() {
    if (state.activeTab === 'subagent') usePanelStore.getState().setSubAgentPanelContext(null)
    if (includeTerminal) useShellTabStore.getState().closePanel()
    closeRightPanel()
  }
  return (
    <HoldChildrenWhileHidden visible={visible}>
      <TrackedSurface surface={state.activeTab} lane="panel" active={visible} />
      <AuxiliaryPanelFrame
        visible={visible}
        tabs={state.tabs}
        activeTab={state.activeTab}
        split={state.split}
        contents={panelContents(state, visible, { title: deviceTitle, actions: deviceActions })}
        title={<PanelTitle state={state} deviceSlot={setDeviceTitle} />}
        actions={<PanelActions state={state} deviceSlot={setDeviceActions} />}
        conversationLine={conversationLineOf(state)}
        onSelectTab={(tab) => selectPanelTab(tab, state)}
        onClose={close}
      />
    </HoldChildrenWhileHidden>
  )
}
