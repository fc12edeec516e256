/*
 * Decides which git commands a worktree's row offers and runs the one that was picked. Cached git
 * data is first reduced to a flat state, which is then turned into menu items whose ids are the
 * keys of the action table. A pick comes back as an id and is looked up in that table, so an item
 * and its action meet only through the id.
 */
import {
  ArrowDown,
  ArrowDownToLine,
  ArrowUp,
  FileDiff,
  GitMerge,
  GitPullRequest,
  GitPullRequestCreate,
  type LucideIcon,
  RefreshCw,
  Workflow,
} from 'lucide-react'
import { useShallow } from 'zustand/shallow'
import { findExperimentByWorktree, useExperimentsStore } from '../../state/app/useExperimentsStore.ts'
import type { ContextMenuItem } from '../../frame/controls/menu/contextMenuEntry.ts'
import { t } from '../../frame/text/t.ts'
import { openExternalWithToast } from '../../runtime/values/links.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { GitCacheState } from '../../state/git/gitCache.ts'
import { worktreeKey } from '../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { chooseGitSyncCommand } from '../../git/gitSync.ts'
import { openGitReview } from '../../threads/actions/panels/openGitReview.ts'
import {
  isMergedAndDeleted,
  isMergedByPullRequest,
  pullRequestIsActive,
} from '../../state/git/pullRequests/badgeState.ts'
import {
  mergeAndRemoveWorktree,
  mergeWorktreeIntoSource,
  pullWorktreeFromSource,
} from './sourceBranchActions.ts'
import { syncProjectOrWorktree } from './syncProjectOrWorktree.ts'

export type WorktreeGitMenuState = ReturnType<typeof worktreeGitMenuState>

/**
 * Returns the git submenu for the row of a worktree, and for the rows of its threads. Empty without a
 * worktree.
 */
export function useWorktreeGitMenuItems(
  projectId: string,
  worktreePath: string | undefined,
): ContextMenuItem[] {
  // The selector builds a new object on each call. Its fields are all plain values, so the shallow
  // comparison is enough to avoid a render when an unrelated part of the store changes.
  const state = useGitStatusStore(
    useShallow((git) => (worktreePath ? worktreeGitMenuState(git, projectId, worktreePath) : undefined)),
  )
  // Leave out the merge command for an experiment, which has a separate command to merge the winner.
  const isOfExperiment = useExperimentsStore(
    () => findExperimentByWorktree(projectId, worktreePath) !== undefined,
  )
  return state ? buildGitMenuItems({ ...state, showMerge: state.showMerge && !isOfExperiment }) : []
}

/**
 * Reads only the four listed parts of the cache, so a plain object is enough to call it. A
 * checkout with no cached entry counts as 0 commits ahead and behind, with no upstream branch.
 */
export function worktreeGitMenuState(
  git: Pick<GitCacheState, 'worktreeStatuses' | 'worktreeSourceInfo' | 'prData' | 'ghAvailable'>,
  projectId: string,
  worktreePath: string,
) {
  const key = worktreeKey(projectId, worktreePath)
  const { tracking, headSha, ahead = 0, behind = 0 } = git.worktreeStatuses[key] ?? {}
  const { sourceBranch, commitsAhead = 0, sourceAhead = 0 } = git.worktreeSourceInfo[key] ?? {}
  // Availability that isn't known yet counts as unavailable, which hides the pull request
  // commands.
  const hasForge = git.ghAvailable[projectId] === true
  const summary = git.prData[key]
  // A closed or merged pull request is dropped here, which makes room for creating a new one. The
  // merge checks below still use the full summary.
  const pullRequest = hasForge && pullRequestIsActive(summary?.state) ? summary : undefined
  // A pull request can be created only when the branch is published and has nothing left to push.
  // With 2 unpushed commits the menu offers Push (2) first, and the create command appears once
  // ahead is 0.
  return {
    syncAction: isMergedAndDeleted(summary, { tracking, headSha })
      ? undefined
      : chooseGitSyncCommand(Boolean(tracking), ahead, behind),
    ahead,
    behind,
    sourceAhead,
    showMerge: commitsAhead > 0 && !isMergedByPullRequest(summary, headSha, sourceBranch),
    showCreatePr: hasForge && !pullRequest && Boolean(tracking) && ahead === 0,
    prNumber: pullRequest?.number,
  }
}

export function buildGitMenuItems(state: WorktreeGitMenuState): ContextMenuItem[] {
  const { ahead, behind, sourceAhead, showMerge, prNumber } = state
  // Typing the id as a key of the action table makes an item without an action a type error.
  const item = (id: GitMenuId, label: string, Icon: LucideIcon) => ({ id, label, icon: <Icon /> })
  const syncItems = {
    sync: item('git-sync', t('Sync'), RefreshCw),
    push: item('git-push', ahead > 0 ? t('Push ({ahead})', { ahead }) : t('Push'), ArrowUp),
    pull: item('git-pull', behind > 0 ? t('Pull ({behind})', { behind }) : t('Pull'), ArrowDown),
  }
  // The order here is the order in the menu. Each condition must give false rather than 0 or
  // undefined when it fails, because the filter at the end removes nothing but false.
  return [
    item('git-review', t('Review changes'), FileDiff),
    item('github-actions', t('CI runs'), Workflow),
    state.syncAction !== undefined && syncItems[state.syncAction],
    sourceAhead > 0 &&
      item('git-pull-from-source', t('Pull from source ({sourceAhead})', { sourceAhead }), ArrowDownToLine),
    showMerge && item('git-merge-to-source', t('Merge into source'), GitMerge),
    showMerge && item('git-merge-and-remove', t('Merge, then delete worktree and threads'), GitMerge),
    prNumber !== undefined &&
      item('open-pr', t('Open pull request #{number}', { number: String(prNumber) }), GitPullRequest),
    state.showCreatePr && item('create-pr', t('Create pull request'), GitPullRequestCreate),
  ].filter((each) => each !== false)
}

type GitMenuId = keyof typeof ACTIONS

/**
 * Checking with satisfies keeps the exact keys, from which the id type is derived. An annotation
 * as a Record would widen them to string.
 */
const ACTIONS = {
  'git-review': openGitReview,
  'create-pr': openGitReview,
  'github-actions': (projectId) => useAppStore.getState().openGitHubActions(projectId),
  'git-sync': (projectId, path) => syncProjectOrWorktree(projectId, path),
  'git-push': (projectId, path) => syncProjectOrWorktree(projectId, path, 'push'),
  'git-pull': (projectId, path) => syncProjectOrWorktree(projectId, path, 'pull'),
  'git-pull-from-source': pullWorktreeFromSource,
  'git-merge-to-source': mergeWorktreeIntoSource,
  'git-merge-and-remove': mergeAndRemoveWorktree,
  'open-pr'(projectId, path) {
    // The link is read when the item is picked, not when the menu was built. Nothing opens if it
    // is missing or isn't a web address.
    const url = useGitStatusStore.getState().prData[worktreeKey(projectId, path)]?.url
    if (url && /^https?:/i.test(url)) openExternalWithToast(url)
  },
} satisfies Record<string, (projectId: string, worktreePath: string) => unknown>

/** Runs the git action with this menu item's id. Returns false if the item belongs to another menu. */
export function runWorktreeGitMenuAction(id: string, projectId: string, worktreePath: string): boolean {
  // An own-property check is needed because the in operator would also accept inherited names such
  // as toString.
  if (!Object.hasOwn(ACTIONS, id)) return false
  // The action isn't awaited, so true means that the id was handled here, not that the action
  // succeeded.
  void ACTIONS[id as GitMenuId](projectId, worktreePath)
  return true
}
