import { useShallow } from 'zustand/shallow'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { isPanelTabShown } from '../panels/isPanelTabShown.ts'
import type { RightPanelTab } from '../panels/panelState.ts'
import { usePanelStore } from '../panels/usePanelStore.ts'
import type { ShellTab } from '../../terminal/shell/shellTabs.ts'
import { type ShellTabs, useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'

/* Which panels show a project or one of its worktrees. Without a path there is no worktree to show. */

type Folder = { projectId?: string; worktreePath?: string | null }

export function usePanelTabShown(tab: RightPanelTab): boolean {
  const terminalPosition = useSharedSettingsStore((state) => state.terminalPosition)
  return usePanelStore((state) => isPanelTabShown(state, terminalPosition, tab))
}

function useTerminal<Selected>(select: (state: ShellTabs) => Selected): Selected {
  return useShellTabStore(select)
}

export function useProjectTerminalShown(projectId: string): boolean {
  const isShown = usePanelTabShown('terminal')
  const isOpen = useTerminal(
    (state) => isProjectPanelOpen(state) && !state.activeWorktreePath && state.activeProjectId === projectId,
  )
  return isShown && isOpen
}

export function useWorktreeTerminalShown(worktreePath: string | null | undefined): boolean {
  const isShown = usePanelTabShown('terminal')
  const isOpen = useTerminal(
    (state) =>
      isProjectPanelOpen(state) && Boolean(worktreePath) && state.activeWorktreePath === worktreePath,
  )
  return isShown && isOpen
}

export const useProjectHasTerminalTabs = (projectId: string): boolean =>
  useTerminal(({ tabs }) => tabs.some((tab) => isOfProjectRoot(tab, projectId)))

export const useWorktreeHasTerminalTabs = (worktreePath: string | null | undefined): boolean =>
  useTerminal(({ tabs }) => tabs.some((tab) => isOfWorktree(tab, worktreePath)))

export const useProjectTerminalStreaming = (projectId: string): boolean =>
  useTerminal((state) => state.tabs.some((tab) => isOfProjectRoot(tab, projectId) && isStreaming(state, tab)))

export const useWorktreeTerminalStreaming = (worktreePath: string | null | undefined): boolean =>
  useTerminal((state) => state.tabs.some((tab) => isOfWorktree(tab, worktreePath) && isStreaming(state, tab)))

export function useRunningRunActionIds(projectId: string, worktreePath?: string | null): string[] {
  return useTerminal(
    useShallow(({ tabs, runningTabs }) =>
      tabs.flatMap((tab) => {
        const isHere = tab.projectId === projectId && (tab.worktreePath ?? '') === (worktreePath ?? '')
        return isHere && tab.runActionId && runningTabs[tab.id] ? tab.runActionId : []
      }),
    ),
  )
}

export function useProjectGitReviewShown(projectId: string): boolean {
  const isShown = usePanelTabShown('git')
  return usePanelStore(
    ({ gitReviewAsPanel, gitReviewContext }) =>
      isShown && gitReviewAsPanel && showsProjectRoot(gitReviewContext, projectId),
  )
}

export function useWorktreeGitReviewShown(worktreePath: string | null | undefined): boolean {
  const isShown = usePanelTabShown('git')
  return usePanelStore(
    ({ gitReviewAsPanel, gitReviewContext }) =>
      isShown && gitReviewAsPanel && showsWorktree(gitReviewContext, worktreePath),
  )
}

export function useProjectFilesPanelShown(projectId: string): boolean {
  const isShown = usePanelTabShown('files')
  return usePanelStore((state) => isShown && showsProjectRoot(state.filesPanelContext, projectId))
}

export function useWorktreeFilesPanelShown(worktreePath: string | null | undefined): boolean {
  const isShown = usePanelTabShown('files')
  return usePanelStore((state) => isShown && showsWorktree(state.filesPanelContext, worktreePath))
}

function isProjectPanelOpen({ isOpen, source }: ShellTabs): boolean {
  return isOpen && source === 'project'
}

function isOfProjectRoot(tab: ShellTab, projectId: string): boolean {
  return tab.projectId === projectId && !tab.worktreePath
}

function isOfWorktree(tab: ShellTab, worktreePath: string | null | undefined): boolean {
  return Boolean(worktreePath) && tab.worktreePath === worktreePath
}

/** The panes of a split share one sign of life. */
function isStreaming({ streamingTabs }: ShellTabs, { id, splitId }: ShellTab): boolean {
  return Boolean(streamingTabs[id] || (splitId && streamingTabs[splitId]))
}

function showsProjectRoot(context: Folder | null, projectId: string): boolean {
  return context?.projectId === projectId && !context.worktreePath
}

function showsWorktree(context: Folder | null, worktreePath: string | null | undefined): boolean {
  return Boolean(worktreePath) && context?.worktreePath === worktreePath
}
