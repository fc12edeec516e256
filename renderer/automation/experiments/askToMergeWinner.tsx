import type { Experiment } from '../../contracts/records/automation/experiment.ts'
import { isCutShort } from '../../contracts/records/threads/thread.ts'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { getThread } from '../../state/selectors/records.ts'
import { WorktreeLosses } from '../../threads/actions/worktrees/worktreeLosses.tsx'
import { searchExperimentForLosses } from './searchExperimentForLosses.ts'

/**
 * Asks the user whether to merge the winner. That also deletes all worktrees of the experiment, so the question
 * lists what would be lost with them.
 */
export function askToMergeWinner(
  { id, candidates, crown, baseBranch: mergeTarget }: Experiment,
  crownedLabel: string | undefined,
): Promise<boolean> {
  return askToConfirm({
    title: t('Merge the winner?'),
    status: 'warning',
    body: (
      <div className="flex flex-col gap-2">
        <p>
          {crownedLabel === undefined
            ? t("The winner's work will be committed and merged into {mergeTarget}.", { mergeTarget })
            : t('The work of {crownedLabel} will be committed and merged into {mergeTarget}.', {
                crownedLabel,
                mergeTarget,
              })}
        </p>
        {isCutShort(crown && getThread(crown.threadId)) && (
          <p>{t('Its agent was stopped before it finished.')}</p>
        )}
        {candidates.length > 1 && (
          <p>
            {t(
              "The other candidates' worktrees will be removed with their changes. Their conversations are kept.",
            )}
          </p>
        )}
        <WorktreeLosses search={searchExperimentForLosses(id, crown?.threadId)} />
      </div>
    ),
    confirmLabel: t('Merge'),
  })
}
