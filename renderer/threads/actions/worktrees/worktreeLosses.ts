import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { askToConfirm } from '../../../frame/controls/askToConfirm.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { callHost } from '../../../runtime/bridge.ts'
import {
  isProcedureRefused,
  isTransientHostError,
  RemoteRequestError,
} from '../../../runtime/client/errors.ts'
import { HostCallUnavailableError } from '../../../runtime/hostCallUnavailable.ts'

/** What the user hears before worktrees go. */
export const worktreeLosses = () =>
  t(
    "Uncommitted changes there are lost, which can't be undone. A branch stays if its commits are nowhere else.",
  )

const MAX_NAMED = 5

/**
 * Nobody thinks of the repositories in a worktree, nor of changes beside a project that is a part of it, and all of it goes. A
 * question of its own, once the host has looked: it must reach those who confirm at once, and those who want no questions.
 * Rejects while the host is out of reach.
 */
export async function agreesToUnseenLosses(worktrees: readonly ProjectLocation[]): Promise<boolean> {
  const found = await Promise.all(worktrees.map(findUnseenLosses))
  const repositories = found.flatMap((answer) => answer.repositories)
  const changes = found.flatMap((answer) => answer.changesOutside ?? [])
  const [failure] = found.flatMap((answer) => answer.failure ?? [])
  if (repositories.length + changes.length === 0 && failure === undefined) return true
  const sentences = [
    repositories.length > 0 &&
      t('Repositories inside it hold work that is nowhere else, and are lost too: {names}', {
        names: repositories.join(', '),
      }),
    changes.length > 0 &&
      t('Uncommitted changes outside the project are lost too: {names}', {
        names: `${changes.slice(0, MAX_NAMED).join(', ')}${changes.length > MAX_NAMED ? '…' : ''}`,
      }),
    failure !== undefined &&
      t("It couldn't be checked whether more is lost than you see: {reason}", { reason: failure }),
  ]
  return askToConfirm({
    title: t('Delete worktree?'),
    body: sentences.filter(Boolean).join('. '),
    confirmLabel: t('Delete worktree'),
  })
}

type Losses = { repositories: string[]; changesOutside?: string[] | undefined; failure?: string }

async function findUnseenLosses(projectLocation: ProjectLocation): Promise<Losses> {
  try {
    return await callHost('gitListOwnWorkInside', { projectLocation })
  } catch (error) {
    // The deletion itself may reach the host a moment later.
    if (isTransientHostError(error)) throw error
    if (isNothingThere(error)) return { repositories: [] }
    // Such as a damaged index. The worktree can still be deleted, but not as if it were empty.
    return { repositories: [], failure: translateErrorMessage(error) }
  }
}

/** The worktree is gone already, or the host is too old to look into it. */
const isNothingThere = (error: unknown) =>
  error instanceof HostCallUnavailableError ||
  isProcedureRefused(error) ||
  (error instanceof RemoteRequestError && error.status === 404)
