import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { askToConfirm } from '../../../frame/controls/askToConfirm.ts'
import { t } from '../../../frame/text/t.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { isTransientHostError } from '../../../runtime/client/errors.ts'

/** What the user hears before worktrees go. */
export const worktreeLosses = () =>
  t(
    "Uncommitted changes there are lost, which can't be undone. A branch stays if its commits are nowhere else.",
  )

const MAX_NAMED = 5

/**
 * Nobody thinks of the repositories in a worktree, nor of changes beside a project that is a part of it, and all of it goes. A
 * question of its own, once the host has looked: it must reach those who confirm at once, and those who want no questions.
 * Rejects while the host can't tell.
 */
export async function agreesToUnseenLosses(worktrees: readonly ProjectLocation[]): Promise<boolean> {
  const found = await Promise.all(
    worktrees.map((projectLocation) =>
      callHost('gitListOwnWorkInside', { projectLocation }).catch((error: unknown) => {
        // The deletion itself may reach the host a moment later.
        if (isTransientHostError(error)) throw error
        // Of a worktree that is gone already there is nothing to lose.
        return { repositories: [], changesOutside: [] }
      }),
    ),
  )
  const repositories = found.flatMap((answer) => answer.repositories)
  const changes = found.flatMap((answer) => answer.changesOutside ?? [])
  if (repositories.length + changes.length === 0) return true
  const sentences = [
    repositories.length > 0 &&
      t('Repositories inside it hold work that is nowhere else, and are lost too: {names}', {
        names: repositories.join(', '),
      }),
    changes.length > 0 &&
      t('Uncommitted changes outside the project are lost too: {names}', {
        names: `${changes.slice(0, MAX_NAMED).join(', ')}${changes.length > MAX_NAMED ? '…' : ''}`,
      }),
  ]
  return askToConfirm({
    title: t('Delete worktree?'),
    body: sentences.filter(Boolean).join('. '),
    confirmLabel: t('Delete worktree'),
  })
}
