/*
 * Builds the submenus and single actions that several row menus share. Each item is plain data
 * with its own `run` closure, which `RowMenu` finds by the item's id, so ids must be unique within
 * a menu. `RowMenu` also tests the ids against its pattern of harmless actions, so a changed id
 * can alter what a device that may only watch is offered. The builders that are hooks must be
 * called on each render, before any early return of the caller.
 */
import {
  CircleCheck,
  FileDiff,
  GitBranch,
  Layers,
  MessageSquarePlus,
  Play,
  RefreshCw,
  Square,
  Workflow,
  X,
} from 'lucide-react'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'
import { renderActionIcon } from '../../frame/util/actionIcons.tsx'
import { WorkspaceIcon } from '../../projects/icons/WorkspaceIcon.tsx'
import { useAppStore } from '../../state/app/store.ts'
import { useRunningRunActionIds } from '../../state/selectors/panels.ts'
import { markThreadsDoneCommand } from '../../threads/actions/catalog/threadCommands.ts'
import { openNewThreadInWorktree } from '../../threads/actions/navigation/newThreadDrafts.ts'
import { runProjectAction, stopProjectAction } from '../../threads/actions/terminals/projectActions.ts'
import { worktreeBranchForPath } from '../../threads/actions/worktrees/worktreeBranchForPath.ts'
import { syncProjectOrWorktree } from '../gitActions/syncProjectOrWorktree.ts'
import { runWorktreeGitMenuAction, useWorktreeGitMenuItems } from '../gitActions/worktreeGitMenu.tsx'
import type { Action, ActionSubmenu } from './rowMenu.tsx'

/* Shared parts of the menus for projects, worktrees and threads. */

const gitSubmenu = (items: Action[]): ActionSubmenu => ({
  type: 'submenu',
  id: 'git',
  label: t('Git'),
  icon: <GitBranch />,
  items,
})

export function projectGitSubmenu(
  projectId: string,
  onReview: () => void,
  isDisabled = false,
): ActionSubmenu {
  // Reads the store once without subscribing, which is enough for taking a function from it and
  // lets this builder be called outside a component's render.
  const { openGitHubActions } = useAppStore.getState()
  return gitSubmenu([
    { id: 'git-review', label: t('Review changes'), icon: <FileDiff />, isDisabled, run: onReview },
    {
      id: 'github-actions',
      label: t('CI runs'),
      icon: <Workflow />,
      isDisabled,
      run: () => openGitHubActions(projectId),
    },
    {
      id: 'git-sync',
      label: t('Sync'),
      icon: <RefreshCw />,
      isDisabled,
      // No worktree path is passed, so this concerns the project itself.
      run: () => syncProjectOrWorktree(projectId),
    },
  ])
}

export function useWorktreeGitSubmenu(
  projectId: string,
  worktreePath: string,
  onReview: () => void,
): ActionSubmenu {
  // Creating a pull request starts in the review too, so `create-pr` calls `onReview` just like
  // `git-review`. The other ids go to the shared git action with the project and path.
  const run = (id: string) =>
    id === 'git-review' || id === 'create-pr'
      ? onReview()
      : runWorktreeGitMenuAction(id, projectId, worktreePath)
  return gitSubmenu(
    useWorktreeGitMenuItems(projectId, worktreePath).map((item) => ({ ...item, run: () => run(item.id) })),
  )
}

export function newThreadInWorktreeAction(projectId: string, path: string, branch = path): Action {
  return {
    id: 'new-thread-in-worktree',
    label: t('New thread in worktree'),
    icon: <MessageSquarePlus />,
    // The branch is looked up when the user picks the item, not when the menu is built. If none is
    // found, `branch` is used, and that is the path itself unless the caller gave one.
    run: () => openNewThreadInWorktree(projectId, path, worktreeBranchForPath(projectId, path) ?? branch),
  }
}

export function markAllDoneAction(threads: readonly Thread[]): Action {
  // `every` is true for an empty list, so the item is also disabled when there are no threads.
  return {
    id: 'mark-all-done',
    label: t('Mark all as done'),
    icon: <CircleCheck />,
    isDisabled: threads.every(({ done }) => done),
    run: () => markThreadsDoneCommand(threads),
  }
}

export function useRunActionSubmenu(
  project: Project,
  worktreePath?: string,
  isDisabled = false,
): ActionSubmenu | undefined {
  const runningIds = useRunningRunActionIds(project.id, worktreePath)
  // A project without scripts gives an empty list and so no submenu. For a running action, the
  // spread at the end replaces the icon with a loader and adds a stop button. An action with the
  // id `build` has the item id `action:build` and the end action `stop-action:build`, so `RowMenu`
  // can tell the two presses apart.
  const items = (project.scripts?.actions ?? []).map(({ id, name = id, icon }) => ({
    id: `action:${id}`,
    label: name,
    icon: renderActionIcon(typeof icon === 'string' ? icon : undefined),
    isDisabled,
    run: () => runProjectAction(project.id, id, worktreePath),
    ...(runningIds.includes(id) && {
      icon: <PixelLoader size="xs" />,
      endAction: { id: `stop-action:${id}`, label: t('Stop {name}', { name }), icon: <Square />, isDisabled },
      runEndAction: () => stopProjectAction(project.id, id, worktreePath),
    }),
  }))
  return items.length > 0
    ? { type: 'submenu', id: 'run-action', label: t('Run action'), icon: <Play />, items }
    : undefined
}

export function useMoveToWorkspaceSubmenu(
  currentId: string | undefined,
  move: (workspaceId: string | undefined) => void,
): ActionSubmenu | undefined {
  const workspaces = useSharedSettingsStore((settings) => settings.workspaces)
  if (workspaces.length < 2) return undefined
  const places = [
    ...workspaces.map(({ id, name, icon }) => ({ id, label: name, icon: <WorkspaceIcon icon={icon} /> })),
    { id: undefined, label: t('No workspace'), icon: <X /> },
  ]
  // The entry without an id becomes `workspace:unfiled`, but its `run` still passes undefined to
  // `move`. If `currentId` is undefined, that same entry is the disabled one.
  const items = places.map(({ id, ...look }) => ({
    ...look,
    id: `workspace:${id ?? 'unfiled'}`,
    isDisabled: id === currentId,
    run: () => move(id),
  }))
  return { type: 'submenu', id: 'move-to-workspace', label: t('Move to workspace'), icon: <Layers />, items }
}
