/*
 * Shows what a discard would destroy, then has the cleanup module carry it out once the user
 * agrees. The moment of consent is captured and handed over with the id, so the cleanup can tell
 * what the user knew. A store of ids marks the running discards for views and for repeated calls.
 */
import { create } from 'zustand'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { seenNow } from '../../runtime/connections/seenNow.ts'
import { WorktreeLosses } from '../../threads/actions/worktrees/worktreeLosses.tsx'
import { dropKey, setKey } from '../../state/app/recordKeys.ts'
import { searchExperimentForLosses } from './searchExperimentForLosses.ts'

const useDiscarding = create<Readonly<Record<string, true>>>(() => ({}))

export const useIsDiscardingExperiment = (experimentId: string): boolean =>
  useDiscarding((discarding) => experimentId in discarding)

/**
 * Asks the user whether to discard an experiment, and does so. Used by the sidebar and the experiment's view.
 * Never rejects.
 */
export async function askToDiscardExperiment(experimentId: string): Promise<void> {
  if (experimentId in useDiscarding.getState()) return
  const isConfirmed = await askToConfirm({
    title: t('Discard this experiment?'),
    body: (
      <div className="flex flex-col gap-2">
        <p>
          {t("Its threads, worktrees and branches will be deleted, including all work that wasn't merged.")}
        </p>
        <WorktreeLosses search={searchExperimentForLosses(experimentId)} />
      </div>
    ),
    confirmLabel: t('Discard'),
  })
  if (!isConfirmed) return
  // Taken before the import below is awaited, so that whatever happens while the module loads
  // doesn't count as seen.
  const seen = seenNow()
  useDiscarding.setState((discarding) => setKey(discarding, experimentId, true), true)
  await import('./cleanUpExperiment.ts')
    .then(({ discardExperiment }) => discardExperiment(experimentId, seen))
    .catch(showFailure)
  // Reached after success and failure alike, so a failed discard can be tried again.
  useDiscarding.setState((discarding) => dropKey(discarding, experimentId), true)
}
