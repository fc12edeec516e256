/*
 * Turns the cached git facts of one checkout into a single badge with an icon, change counts, a
 * tooltip and an accessible name. The component gathers the facts through hooks and withholds a
 * pull request that isn't confirmed yet; a plain function then picks what to show, with the first
 * matching case winning. The same element is the drag handle that carries the checkout to the main
 * area.
 */
import {
  FolderX,
  GitBranch,
  GitCompareArrows,
  GitMerge,
  GitPullRequest,
  GitPullRequestClosed,
  GitPullRequestDraft,
  type LucideIcon,
  TriangleAlert,
} from 'lucide-react'
import { type ReactNode, useId } from 'react'
import { useShallow } from 'zustand/shallow'
import { isHomeProjectId } from '../../contracts/records/projects/project.ts'
import { DiffStatChip } from '../../frame/controls/DiffStatChip.tsx'
import { t } from '../../frame/text/t.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import type { DragSource } from '../../shell/drag/dragData.ts'
import { useAreaDraggable } from '../../shell/drag/useDragMember.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { useShowWorktree } from '../../state/git/status/visibleWorktrees.ts'
import { PULL_REQUEST_BADGES, type PullRequestBadgeState } from '../../state/git/pullRequests/badgeState.ts'
import { RowControl } from '../RowControl.tsx'
import { type GitBadgeFacts, selectGitBadge } from './selectGitBadge.ts'
import { useMainBranchPullRequest } from './useMainBranchPullRequest.ts'

export type SidebarGitBadgeProps = {
  projectId: string
  /** The name of the project, or the branch if this is a worktree. */
  projectName: string
  worktreePath?: string | undefined
  onPress: () => void
  /** Whether git review shows this checkout. */
  isActive?: boolean | undefined
  /** Whether to show a worktree icon if there is no pull request. */
  fallbackToWorktreeIcon?: boolean | undefined
}

/**
 * States without an entry here use the plain pull request icon.
 */
const PR_ICONS: Partial<Record<PullRequestBadgeState, LucideIcon>> = {
  draft: GitPullRequestDraft,
  merged: GitMerge,
  closed: GitPullRequestClosed,
}

/**
 * Shows the changes and the pull request of a checkout. Pressing it opens git review, as does dragging it
 * onto the main area.
 */
export function SidebarGitBadge(props: SidebarGitBadgeProps) {
  const { projectId, worktreePath, onPress, isActive } = props
  useShowWorktree(projectId, worktreePath)
  const facts = useGitStatusStore(useShallow((git) => selectGitBadge(git, projectId, worktreePath)))
  // Hooks must run on every render, so a worktree passes undefined to turn the lookup off instead
  // of skipping the call.
  const isMainPrKnown = useMainBranchPullRequest(worktreePath ? undefined : projectId)
  const isPhone = useCompactLayout()
  const { ref } = useAreaDraggable({
    id: `sidebar-panel:git:${useId()}`,
    type: 'sidebar-panel',
    data: { type: 'sidebar-panel', panel: 'git', projectId, worktreePath } satisfies DragSource,
    disabled: isPhone,
  })
  // This return has to stay below the hooks, or their number would change between renders. The
  // home project gets a badge only once its folder is known to be a repository.
  if (isHomeProjectId(projectId) && facts.kind !== 'repository') return null

  // A project's folder can switch branches, so its pull request waits for the lookup. A worktree's
  // is shown right away.
  const prState = worktreePath || isMainPrKnown ? facts.prState : undefined
  const { label, tooltip, content } = describe({ ...facts, prState }, props, !isPhone)
  return (
    <RowControl
      ref={isPhone ? undefined : ref}
      isAlwaysShown
      label={label}
      title={tooltip}
      data-shown={isActive || undefined}
      onClick={onPress}
    >
      {content}
    </RowControl>
  )
}

/**
 * The order of the cases is the priority: a missing repository or folder, then paused polling, the
 * pull request, the offer to create one, the worktree icon, and plain review. An unknown status
 * has no case of its own and falls through to the later ones.
 */
function describe(
  { kind, insertions, deletions, prState, canCreatePr }: GitBadgeFacts,
  { projectName, worktreePath, fallbackToWorktreeIcon }: SidebarGitBadgeProps,
  isAnimated: boolean,
): { label: string; tooltip: string; content: ReactNode } {
  if (kind === 'no-repository') {
    return {
      label: t("{projectName} isn't a git repository", { projectName }),
      tooltip: t('Not a git repository'),
      content: <FolderX className="text-warning" />,
    }
  }

  if (kind === 'folder-gone') {
    return {
      label: t('The folder of {projectName} no longer exists', { projectName }),
      tooltip: t('The folder no longer exists'),
      content: <FolderX className="text-warning" />,
    }
  }

  // Include the visible counts in the accessible name, because users of voice control say what they see.
  const counts = [insertions > 0 && `+${insertions}`, deletions > 0 && `-${deletions}`].filter(Boolean)
  // With 12 insertions and no deletions, the text "Review changes in shop" becomes "Review changes
  // in shop +12".
  const withCounts = (text: string) => [text, ...counts].join(' ')
  const label = withCounts(t('Review changes in {projectName}', { projectName }))
  // This is false when nothing has changed, so React renders nothing for it and the last case can
  // fall back to an icon.
  const changes = insertions + deletions > 0 && (
    <DiffStatChip
      insertions={insertions}
      deletions={deletions}
      animated={isAnimated}
      className="inline-flex items-center gap-1"
    />
  )
  const withIcon = (icon: ReactNode) => (
    <>
      {changes}
      {icon}
    </>
  )
  // This case comes before the pull request, so the warning takes the place of its icon while
  // polling is paused.
  if (kind === 'polling-problem') {
    // The warning is only about GitHub, so keep showing the counts of local changes beside it.
    const tooltip = t('GitHub background polling is paused.')
    return {
      label: withCounts(tooltip),
      tooltip,
      content: withIcon(<TriangleAlert className="text-warning" />),
    }
  }
  if (prState) {
    const prStatusLabel = t(PULL_REQUEST_BADGES[prState].label)
    const Icon = PR_ICONS[prState] ?? GitPullRequest
    return {
      label: withCounts(t('Pull request for {projectName}: {prStatusLabel}', { projectName, prStatusLabel })),
      tooltip: prStatusLabel,
      content: withIcon(<Icon className={PULL_REQUEST_BADGES[prState].className} />),
    }
  }
  if (canCreatePr) return { label, tooltip: t('Create pull request'), content: withIcon(<GitPullRequest />) }
  if (worktreePath && fallbackToWorktreeIcon) {
    return {
      label,
      tooltip: t('Worktree: {branch}', { branch: projectName }),
      content: withIcon(<GitBranch />),
    }
  }
  // Here the counts stand alone. The compare icon appears only when there are none, so that the
  // badge is never empty.
  return { label, tooltip: t('Review changes'), content: changes || <GitCompareArrows /> }
}
