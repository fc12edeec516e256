import { isDocked } from './panelRules.ts'
import type { PanelState, RightPanelTab } from './panelState.ts'

/** While the terminal is at the bottom, git review counts as visible unless one of these tabs is selected. */
const besideGitReview: ReadonlySet<RightPanelTab> = new Set([
  'files',
  'browser',
  'usage',
  'notes',
  'subagent',
])

/** Whether a tab is visible when its panel is open. */
export function isPanelTabShown(
  state: Pick<PanelState, 'rightPanelTab' | 'rightPanelSplit' | 'bottomPanelDocks'>,
  terminalPosition: 'right' | 'bottom',
  tab: RightPanelTab,
): boolean {
  const { rightPanelTab, rightPanelSplit } = state
  const isAtBottom = terminalPosition === 'bottom'
  if (rightPanelSplit?.tab === tab || (isAtBottom && isDocked(state, tab))) return true
  if (tab === 'terminal') return isAtBottom || rightPanelTab === 'terminal'
  if (tab === 'git' && isAtBottom) return !besideGitReview.has(rightPanelTab)
  return rightPanelTab === tab
}
