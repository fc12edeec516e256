import type { RightPanelTab } from '../../state/panels/panelState.ts'

export type PanelFacts = {
  includeTerminal: boolean
  /** The tabs that are shown in the bottom panel. */
  dockedTabs: readonly RightPanelTab[]
  /** Whether each tab has content. */
  isOpen: Record<RightPanelTab, boolean>
  /** Whether the user has opened the thread's overview. Only then may the panel switch to it by itself. */
  docksHaveContent: boolean
}

const FALLBACK_ORDER: readonly RightPanelTab[] = [
  'sideChat',
  'docks',
  'subagent',
  'devices',
  'files',
  'git',
  'browser',
  'usage',
  'notes',
  'ports',
  'terminal',
]
/**
 * Tabs that stay selected while they are empty. Only if there is a thread overview to show, the panel
 * switches to another tab.
 */
const STAY_WHEN_CLOSED: readonly RightPanelTab[] = ['terminal', 'files', 'git', 'usage', 'notes']

/** Returns the requested tab, or another one if that can't be shown. */
export function effectiveTab(
  requested: RightPanelTab,
  { includeTerminal, dockedTabs, isOpen, docksHaveContent }: PanelFacts,
): RightPanelTab {
  const wanted = requested === 'terminal' && !includeTerminal ? 'git' : requested
  const isHere = (tab: RightPanelTab) => !dockedTabs.includes(tab)
  if (isHere(wanted) && (isOpen[wanted] || (STAY_WHEN_CLOSED.includes(wanted) && !docksHaveContent)))
    return wanted
  return (
    FALLBACK_ORDER.find((tab) => isHere(tab) && (tab === 'docks' ? docksHaveContent : isOpen[tab])) ?? 'git'
  )
}

export type PanelTarget = { projectId: string; worktreePath?: string | null | undefined }
export type PanelTargets = Record<'git' | 'files' | 'terminal', PanelTarget | null | undefined>

/** Returns the folder that a tab shows. A tab that hasn't shown one yet uses the folder of another tab. */
export function currentTarget(
  tab: RightPanelTab,
  { git, files, terminal }: PanelTargets,
): PanelTarget | undefined {
  return (tab === 'git' && git) || (tab === 'terminal' && terminal) || files || git || terminal || undefined
}
