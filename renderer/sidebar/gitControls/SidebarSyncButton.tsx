import { useShallow } from 'zustand/shallow'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'
import { gitReviewPanelKey, useGitReviewActionStore } from '../../git/useGitReviewActionStore.ts'
import { useCoarseInput } from '../../runtime/values/viewport.ts'
import { useProject } from '../../state/selectors/records.ts'
import { useReadOnlyReason } from '../../projects/machines/useHostRight.ts'
import { folderStatus } from '../../state/git/folderStatus.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { chooseGitSyncCommand } from '../../git/gitSync.ts'
import { syncProjectOrWorktree } from '../gitActions/syncProjectOrWorktree.ts'
import { RowControl } from '../RowControl.tsx'

type Props = { projectId: string; worktreePath?: string | undefined }

/** Shows how far a branch and its remote have diverged. Pressing it syncs them. */
export function SidebarSyncButton({ projectId, worktreePath }: Props) {
  const { ahead, behind, tracking, hasRemote } = useGitStatusStore(
    useShallow((git) => {
      const { ahead = 0, behind = 0, tracking, hasRemote } = folderStatus(git, projectId, worktreePath) ?? {}
      return { ahead, behind, tracking, hasRemote }
    }),
  )
  const key = gitReviewPanelKey(projectId, worktreePath)
  // Pressing the button does nothing while another git action, such as a commit, is running. So show the
  // button as busy then, too.
  const isBusy = useGitReviewActionStore(({ panels }) => Boolean(panels[key]?.actionPhase))
  const readOnlyReason = useReadOnlyReason(useProject(projectId)?.remoteServerId)
  // On a touch screen, hide the button, because a tap meant for the row could push by accident. The row's
  // menu and git review offer the same action.
  const isTouch = useCoarseInput()
  if (isTouch || !hasRemote || ahead + behind === 0) return null

  const command = chooseGitSyncCommand(Boolean(tracking), ahead, behind)
  const labels = {
    push: t('{ahead, plural, one {Push # commit} other {Push # commits}}', { ahead }),
    pull: t('{behind, plural, one {Pull # commit} other {Pull # commits}}', { behind }),
    sync: t('Sync: pull {behind}, push {ahead}', { behind, ahead }),
  }
  return (
    <RowControl
      isAlwaysShown
      label={readOnlyReason ? `${labels[command]} — ${readOnlyReason}` : labels[command]}
      aria-busy={isBusy || undefined}
      aria-disabled={isBusy || undefined}
      disabled={readOnlyReason !== undefined}
      className="text-accent-soft-foreground"
      onClick={() => void syncProjectOrWorktree(projectId, worktreePath, command)}
    >
      {isBusy ? (
        <PixelLoader size="xxs" />
      ) : (
        <span aria-hidden>
          {[behind > 0 && `↓${behind}`, ahead > 0 && `↑${ahead}`].filter(Boolean).join(' ')}
        </span>
      )}
    </RowControl>
  )
}
