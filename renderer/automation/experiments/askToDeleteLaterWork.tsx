import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { type Seen, seenNow } from '../../runtime/connections/seenNow.ts'
import { WorktreeLosses } from '../../threads/actions/worktrees/worktreeLosses.tsx'
import { searchExperimentForLosses } from './searchExperimentForLosses.ts'

/**
 * Asks the user before the remaining worktrees are removed, because an agent has worked there since the winner
 * was chosen. Returns what the user saw when they agreed, or undefined if they didn't.
 */
export async function askToDeleteLaterWork(experimentId: string): Promise<Seen | undefined> {
  const isConfirmed = await askToConfirm({
    title: t('Remove the remaining worktrees?'),
    body: (
      <div className="flex flex-col gap-2">
        <p>
          {t(
            "An agent has worked in one of them since the winner was chosen. Anything that isn't merged will be deleted.",
          )}
        </p>
        <WorktreeLosses search={searchExperimentForLosses(experimentId)} />
      </div>
    ),
    confirmLabel: t('Remove'),
  })
  return isConfirmed ? seenNow() : undefined
}
