import type { RightPanelTab } from '../../state/panels/panelState.ts'

export type PanelFacts = {
  includeTerminal: boolean
  /** In the bottom panel. */
  dockedTabs: readonly RightPanelTab[]
  /** Whether each tab has something to show. */
  isOpen: Record<RightPanelTab, boolean>
  /** The docks were opened and have content; pictures and files alone make their tab available, but don't call for it. */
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
/** These may be selected while closed, unless the docks wait behind them. */
const STAY_WHEN_CLOSED: readonly RightPanelTab[] = ['terminal', 'files', 'git', 'usage', 'notes']

/** The tab that the panel shows when this one is asked for. */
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

/** The folder that the panel is about: its tab's own, else that of a neighbour. */
export function currentTarget(
  tab: RightPanelTab,
  { git, files, terminal }: PanelTargets,
): PanelTarget | undefined {
  return (tab === 'git' && git) || (tab === 'terminal' && terminal) || files || git || terminal || undefined
}
