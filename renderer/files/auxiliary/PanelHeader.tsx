import { ArrowLeft, Maximize2 } from 'lucide-react'
import type { RefCallback } from 'react'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { pathBasename } from '../../frame/util/paths.ts'
import { usePanelTabLabels } from '../../shell/chrome/panelTabs.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useProject } from '../../state/selectors/records.ts'
import { SideChatAgentSummary } from '../../thread-pane/side-chat/SideChatAgentSummary.tsx'
import { SubAgentHeaderText } from '../../thread-pane/sub-agents/SubAgentHeaderText.tsx'
import { activateFilesRoot } from '../../threads/actions/panels/activateFilesRoot.ts'
import { UsageTabHeaderActions } from '../../usage/panel/UsageTabHeaderActions.tsx'
import { PortsTabHeaderActions } from '../ports/PortsTabHeaderActions.tsx'
import type { AuxiliaryPanelState } from './useAuxiliaryPanelState.ts'

type Props = {
  state: AuxiliaryPanelState
  /**
   * Receives the header's element into which the tab with connected devices renders its title or its actions.
   */
  deviceSlot: RefCallback<Element>
}

export function PanelTitle({
  state: { activeTab, isOpen, target, notesProjectId, terminalTarget, filesRoot, subAgent },
  deviceSlot,
}: Props) {
  const label = usePanelTabLabels()[activeTab]
  const projectIds: Record<string, string | undefined> = {
    git: target?.projectId,
    notes: notesProjectId,
    terminal: terminalTarget?.projectId,
  }
  const name = useProject(projectIds[activeTab])?.name
  if (activeTab === 'subagent' && subAgent) {
    return (
      <SubAgentHeaderText
        compact
        part="title"
        threadId={subAgent.threadId}
        parentItemId={subAgent.parentItemId}
      />
    )
  }
  if (activeTab === 'devices' && isOpen.devices) return <span ref={deviceSlot} />
  if (activeTab === 'terminal' && name && terminalTarget?.worktreePath)
    return `${name} / ${pathBasename(terminalTarget.worktreePath)}`
  return (activeTab === 'files' ? filesRoot?.rootLabel : name) ?? label
}

export function PanelActions({ state: { activeTab, isOpen, filesRoot, subAgent }, deviceSlot }: Props) {
  const panels = usePanelStore.getState()
  if (activeTab === 'subagent' && subAgent?.returnToThreadInfo) {
    return (
      <IconButton
        size="sm"
        label={t('Back to the thread info')}
        className="order-first -ml-1"
        onPress={() => panels.returnToThreadDocksPanel(subAgent.threadId)}
      >
        <ArrowLeft />
      </IconButton>
    )
  }
  if (activeTab === 'devices' && isOpen.devices) return <span ref={deviceSlot} className="contents" />
  if (activeTab === 'usage' && isOpen.usage) return <UsageTabHeaderActions />
  if (activeTab === 'ports' && isOpen.ports) return <PortsTabHeaderActions />
  const expanders: Record<string, (() => void) | undefined> = {
    git: () => panels.setGitOverlayOpen(true),
    files() {
      if (filesRoot && activateFilesRoot(filesRoot))
        useFileEditorStore.getState().setOverlayMode('fullscreen')
    },
    browser() {
      panels.setBrowserOverlayMaximized(true)
      panels.setBrowserOverlayOpen(true)
    },
  }
  const expand = isOpen[activeTab] && expanders[activeTab]
  if (!expand) return null
  return (
    <IconButton size="sm" label={t('Open in full window')} onPress={expand}>
      <Maximize2 />
    </IconButton>
  )
}

/**
 * Returns a line that describes the tab's conversation with an agent. Undefined or null for all other tabs.
 */
export function conversationLineOf({ activeTab, sideChat, subAgent }: AuxiliaryPanelState) {
  if (activeTab === 'sideChat') return sideChat && <SideChatAgentSummary entry={sideChat} />
  if (activeTab !== 'subagent' || !subAgent) return null
  return (
    <SubAgentHeaderText
      compact
      part="description"
      threadId={subAgent.threadId}
      parentItemId={subAgent.parentItemId}
    />
  )
}
