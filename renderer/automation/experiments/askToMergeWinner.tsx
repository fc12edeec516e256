/*
 * Builds the question that precedes a merge and resolves to the user's answer; the merge itself is
 * left to the caller. The text comes from the experiment's record as it was when the question
 * opened. After a yes, the record is read again, because it can change while the dialog is open,
 * and the answer counts only for the winner it named.
 */
import type { ExperimentCandidate } from '../../contracts/records/automation/experiment.ts'
import { isCutShort } from '../../contracts/records/threads/thread.ts'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { getExperimentById } from '../../state/app/useExperimentsStore.ts'
import { getThread } from '../../state/selectors/records.ts'
import { WorktreeLosses } from '../../threads/actions/worktrees/worktreeLosses.tsx'
import { searchExperimentForLosses } from './searchExperimentForLosses.ts'

/**
 * Asks the user whether to merge the winner. That also deletes all worktrees of the experiment, so the question
 * lists what would be lost with them.
 */
export async function askToMergeWinner(
  experimentId: string,
  nameOf: (candidate: ExperimentCandidate) => string,
): Promise<boolean> {
  const experiment = getExperimentById(experimentId)
  // An experiment that no longer exists counts as a no. This also ends the repeated question below
  // if it was deleted meanwhile.
  if (!experiment) return false
  const { candidates, crown, baseBranch: mergeTarget } = experiment
  // Without a crown, or if its thread isn't among the candidates, this is undefined and the text
  // names no candidate.
  const crowned = candidates.find(({ threadId }) => threadId === crown?.threadId)
  const isConfirmed = await askToConfirm({
    title: t('Merge the winner?'),
    status: 'warning',
    body: (
      <div className="flex flex-col gap-2">
        <p>
          {crowned
            ? t('The work of {crownedLabel} will be committed and merged into {mergeTarget}.', {
                crownedLabel: nameOf(crowned),
                mergeTarget,
              })
            : t("The winner's work will be committed and merged into {mergeTarget}.", { mergeTarget })}
        </p>
        {isCutShort(crowned && getThread(crowned.threadId)) && (
          <p>{t('Its agent was stopped before it finished.')}</p>
        )}
        {candidates.length > 1 && (
          <p>
            {t(
              "The other candidates' worktrees will be removed with their changes. Their conversations are kept.",
            )}
          </p>
        )}
        <WorktreeLosses search={searchExperimentForLosses(experimentId, crown?.threadId)} />
      </div>
    ),
    confirmLabel: t('Merge'),
  })
  if (!isConfirmed) return false
  // If another candidate was crowned on another device in the meantime, ask about that one.
  const isSame = getExperimentById(experimentId)?.crown?.threadId === crown?.threadId
  // Example: the dialog named A, but B is crowned by the time the user agrees. The ids differ, so
  // that yes is dropped and a new dialog asks about B.
  return isSame || askToMergeWinner(experimentId, nameOf)
}
