/*
 * Draws the contents of one row in the branch picker: the name, the number of threads, the pull
 * request and the buttons. It keeps no state and reports each press through a callback from the
 * panel. The pull request comes straight from the git store, so a row updates when that data
 * changes. The element around it belongs to `BranchPickerList`, whose `group/branch` class lets
 * the buttons react to hovering and to the active row.
 */
import {
  Check,
  Cloud,
  FolderGit2,
  GitBranch,
  GitPullRequest,
  type LucideIcon,
  MessageSquare,
  Pin,
  Star,
  Trash2,
} from 'lucide-react'
import type { HTMLAttributes } from 'react'
import { PULL_REQUEST_BADGES, pullRequestBadgeState } from '../../state/git/pullRequests/badgeState.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'
import { branchPrKey, worktreeKey } from '../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import type { PickerBranch } from './listPickerBranches.ts'

type Props = {
  branch: PickerBranch
  optionProps: HTMLAttributes<HTMLElement>
  projectId: string
  worktreePath: string | undefined
  threads: readonly Thread[]
  isCurrent: boolean
  isSelected: boolean
  isDeleting: boolean
  isPinned: boolean
  isWorktreeDefault: boolean
  /**
   * Leaves just the name, the check mark or loader, and the star if `onToggleDefault` is given.
   */
  selectionOnly: boolean | undefined
  /**
   * Undefined hides the button, here and for `onDelete`.
   */
  onToggleDefault: (() => void) | undefined
  onTogglePinned: () => void
  onDelete: (() => void) | undefined
  onOpenPrReview: (prNumber: number) => void
}

export function BranchPickerRow(props: Props) {
  const { branch, threads, isDeleting, selectionOnly, onToggleDefault, onDelete } = props
  const { name } = branch
  // Being remote decides before having a worktree.
  const Icon = branch.isRemote ? Cloud : props.worktreePath ? FolderGit2 : GitBranch
  // Only the span with the name gets the option role and id. The buttons are its siblings, because
  // screen readers don't report buttons inside an option.
  return (
    <>
      <span {...props.optionProps} className="flex h-full min-w-0 flex-1 items-center gap-2">
        <Icon aria-hidden className={`size-4 shrink-0 ${props.isCurrent ? 'text-accent' : 'text-muted'}`} />
        <span title={name} className="min-w-0 flex-1 truncate">
          {name}
        </span>
      </span>
      {!selectionOnly && threads.length > 0 && (
        <span
          title={threads.map(({ title }) => title).join('\n')}
          className="flex items-center gap-1 text-xs text-muted tabular-nums"
        >
          <MessageSquare aria-hidden className="size-3" />
          {threads.length}
        </span>
      )}
      <span className="flex shrink-0 items-center">
        {props.isSelected && !isDeleting && <Check aria-hidden className="mx-1 size-3.5 text-accent" />}
        {!selectionOnly && <PullRequestBadge {...props} />}
        {onToggleDefault && (
          <RowButton
            icon={Star}
            label={t('Start new worktrees from {name}', { name })}
            isOn={props.isWorktreeDefault}
            onPress={onToggleDefault}
          />
        )}
        {!selectionOnly && (
          <RowButton
            icon={Pin}
            label={t('Pin {name}', { name })}
            isOn={props.isPinned}
            onPress={props.onTogglePinned}
          />
        )}
        <span className="grid min-w-6 place-items-center pointer-coarse:min-w-8">
          {isDeleting && <PixelLoader size="sm" />}
          {!isDeleting && !selectionOnly && onDelete && (
            <RowButton icon={Trash2} label={t('Delete {name}', { name })} onPress={onDelete} />
          )}
        </span>
      </span>
    </>
  )
}

/**
 * Looks the pull request up by worktree if the branch has one, otherwise by branch name. The panel
 * opens the review by the same distinction.
 */
function PullRequestBadge({ projectId, branch: { name }, worktreePath, onOpenPrReview }: Props) {
  const key = worktreePath ? worktreeKey(projectId, worktreePath) : branchPrKey(projectId, name)
  const summary = useGitStatusStore((git) => git.prData[key])
  // Shows nothing for a closed pull request, or while none is known for the key.
  if (!summary || summary.state === 'closed') return null
  const { number, title, state } = summary
  return (
    <IconButton
      size="sm"
      label={t('Open pull request #{number} of {name}', { number, name })}
      tooltip={`${title} · #${number} · ${state}`}
      onPress={() => onOpenPrReview(number)}
    >
      <GitPullRequest
        className={PULL_REQUEST_BADGES[pullRequestBadgeState(state, summary.checksStatus, summary)].className}
      />
    </IconButton>
  )
}

/**
 * A button that is on stays visible, so that pins and the default can be seen in any row. The
 * others appear on hover, in the active row and on touch screens. `invisible` keeps their space,
 * so the row doesn't shift. Pressing must not take the focus, which stays in the search field for
 * the keys.
 */
function RowButton({
  icon: Icon,
  label,
  isOn,
  onPress,
}: {
  icon: LucideIcon
  label: string
  /**
   * Left out for plain actions such as deleting, which then have no `aria-pressed` and don't pass
   * for toggles.
   */
  isOn?: boolean
  onPress: () => void
}) {
  return (
    <IconButton
      size="sm"
      label={label}
      aria-pressed={isOn}
      preventFocusOnPress
      className={
        isOn
          ? ''
          : 'invisible group-hover/branch:visible group-data-active/branch:visible pointer-coarse:visible'
      }
      onPress={onPress}
    >
      <Icon className={isOn ? 'fill-current' : ''} />
    </IconButton>
  )
}
