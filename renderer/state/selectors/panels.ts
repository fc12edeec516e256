/*
 * Answers, for a project's root folder or one of its worktrees, whether the terminal, git review
 * or files panel shows it, and what its terminals are doing. The hooks combine two conditions: the
 * panel's tab is visible, and the folder it currently holds is the one asked about. The selectors
 * for these questions return booleans, so a component rerenders only when the answer changes. The
 * functions at the end define what counts as a root or a worktree, and the hooks share them.
 */
import { useShallow } from 'zustand/shallow'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { worktreeKey } from '../git/prKeys.ts'
import { isPanelTabShown } from '../panels/isPanelTabShown.ts'
import type { RightPanelTab } from '../panels/panelState.ts'
import { usePanelStore } from '../panels/usePanelStore.ts'
import type { ShellTab } from '../../terminal/shell/shellTabs.ts'
import { type ShellTabs, useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'

/*
 * Whether panels show a project or one of its worktrees. Without a worktree path, the functions for worktrees
 * return false.
 */

type Path = string | null | undefined
/**
 * The part that terminal tabs and panel contexts have in common, so that one comparison serves
 * them all.
 */
type Folder = { projectId?: string | null; worktreePath?: Path }

/**
 * The position of the terminal is a setting in another store, so it is read separately and passed
 * to the check. A change in either store updates the result.
 */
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
  // Both hooks have to run on each render, so their results are combined only here. Calling the
  // second one after `&&` would change the order of hooks.
  return isShown && isOpen
}

export function useWorktreeTerminalShown(projectId: string, worktreePath: Path): boolean {
  const isShown = usePanelTabShown('terminal')
  const isOpen = useTerminal((state) => {
    // The store keeps the active folder in two separate fields. They are put into the shape that
    // `showsWorktree` expects.
    const shown = { projectId: state.activeProjectId, worktreePath: state.activeWorktreePath }
    return isProjectPanelOpen(state) && showsWorktree(shown, projectId, worktreePath)
  })
  return isShown && isOpen
}

/**
 * Looks at the existing tabs only, whether or not the terminal panel is visible.
 */
export const useProjectHasTerminalTabs = (projectId: string): boolean =>
  useTerminal(({ tabs }) => tabs.some((tab) => isOfProjectRoot(tab, projectId)))

export const useWorktreeHasTerminalTabs = (projectId: string, worktreePath: Path): boolean =>
  useTerminal(({ tabs }) => tabs.some((tab) => showsWorktree(tab, projectId, worktreePath)))

export const useProjectTerminalStreaming = (projectId: string): boolean =>
  useTerminal((state) => state.tabs.some((tab) => isOfProjectRoot(tab, projectId) && isStreaming(state, tab)))

export const useWorktreeTerminalStreaming = (projectId: string, worktreePath: Path): boolean =>
  useTerminal((state) =>
    state.tabs.some((tab) => showsWorktree(tab, projectId, worktreePath) && isStreaming(state, tab)),
  )

/**
 * The ids of the run actions whose tabs are running in this folder. An action that runs in two
 * tabs is listed twice.
 */
export function useRunningRunActionIds(projectId: string, worktreePath?: string | null): string[] {
  // The selector builds a new array each time. `useShallow` returns the previous one while the
  // elements are equal, so that unrelated store changes don't cause a render.
  return useTerminal(
    useShallow(({ tabs, runningTabs }) =>
      tabs.flatMap((tab) => {
        // Null, undefined and an empty path all mean the project's root. Without a path this
        // therefore finds the root's actions, whereas the worktree checks return false.
        const isHere = tab.projectId === projectId && (tab.worktreePath ?? '') === (worktreePath ?? '')
        return isHere && tab.runActionId && runningTabs[tab.id] ? tab.runActionId : []
      }),
    ),
  )
}

/**
 * The git tab alone isn't enough: the review must also be set to appear as a panel.
 */
export function useProjectGitReviewShown(projectId: string): boolean {
  const isShown = usePanelTabShown('git')
  return usePanelStore(
    ({ gitReviewAsPanel, gitReviewContext }) =>
      isShown && gitReviewAsPanel && showsProjectRoot(gitReviewContext, projectId),
  )
}

export function useWorktreeGitReviewShown(projectId: string, worktreePath: Path): boolean {
  const isShown = usePanelTabShown('git')
  return usePanelStore(
    ({ gitReviewAsPanel, gitReviewContext }) =>
      isShown && gitReviewAsPanel && showsWorktree(gitReviewContext, projectId, worktreePath),
  )
}

export function useProjectFilesPanelShown(projectId: string): boolean {
  const isShown = usePanelTabShown('files')
  return usePanelStore((state) => isShown && showsProjectRoot(state.filesPanelContext, projectId))
}

export function useWorktreeFilesPanelShown(projectId: string, worktreePath: Path): boolean {
  const isShown = usePanelTabShown('files')
  return usePanelStore((state) => isShown && showsWorktree(state.filesPanelContext, projectId, worktreePath))
}

/**
 * The terminal can be open for a source other than a project. The active project and worktree are
 * only considered if the source is `project`.
 */
function isProjectPanelOpen({ isOpen, source }: ShellTabs): boolean {
  return isOpen && source === 'project'
}

function isOfProjectRoot(tab: ShellTab, projectId: string): boolean {
  return tab.projectId === projectId && !tab.worktreePath
}

/**
 * Whether the shown folder is this worktree. Compares the keys, too, because another machine may have a
 * worktree with the same path.
 */
function showsWorktree(shown: Folder | null, projectId: string, worktreePath: Path): boolean {
  // Rejects missing values before the keys are built, so that two absent paths never count as a
  // match.
  if (!worktreePath || !shown?.projectId || shown.worktreePath !== worktreePath) return false
  return worktreeKey(shown.projectId, worktreePath) === worktreeKey(projectId, worktreePath)
}

/** Whether the tab's terminal is producing output. The panes of a split share this state. */
function isStreaming({ streamingTabs }: ShellTabs, { id, splitId }: ShellTab): boolean {
  // A tab outside a split has only its own id to check. `Boolean` turns a missing entry into
  // false.
  return Boolean(streamingTabs[id] || (splitId && streamingTabs[splitId]))
}

/**
 * A null context gives undefined, which equals no project id, so a panel without a folder shows no
 * project.
 */
function showsProjectRoot(context: Folder | null, projectId: string): boolean {
  return context?.projectId === projectId && !context.worktreePath
}
