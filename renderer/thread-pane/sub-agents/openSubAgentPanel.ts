/*
 * Stores which run to show, then brings up the panel's tab or, in a compact layout, its page.
 */
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { isCompactLayout } from '../../runtime/values/viewport.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'

export function openSubAgentPanel(
  threadId: string,
  parentItemId: string,
  projectLocation: ProjectLocation | null,
): void {
  const panels = usePanelStore.getState()
  // Read before the tab changes below, because afterwards 'docks' would no longer be the current
  // tab.
  const returnToThreadInfo = panels.threadDocksPanelOpen && panels.rightPanelTab === 'docks'
  panels.setSubAgentPanelContext({ threadId, parentItemId, projectLocation, returnToThreadInfo })
  if (isCompactLayout()) panels.openMobileUtilityPage('subagent')
  else panels.setRightPanelTab('subagent')
}
