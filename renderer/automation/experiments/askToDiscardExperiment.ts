/*
 * Asks for confirmation, then discards the experiment through a module that is loaded only once
 * the user agrees. The ids being discarded sit in a store shared by all callers, so views can show
 * the progress and another call for the same id returns without asking.
 */
import { create } from 'zustand'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { dropKey, setKey } from '../../state/app/recordKeys.ts'

const useDiscarding = create<Readonly<Record<string, true>>>(() => ({}))

export const useIsDiscardingExperiment = (experimentId: string): boolean =>
  useDiscarding((discarding) => experimentId in discarding)

/** For the sidebar and the experiment's own view. Never rejects. */
export async function askToDiscardExperiment(experimentId: string): Promise<void> {
  if (experimentId in useDiscarding.getState()) return
  const isConfirmed = await askToConfirm({
    title: t('Discard this experiment?'),
    body: t("Its threads, worktrees and branches are deleted, with all work in them that wasn't merged."),
    confirmLabel: t('Discard'),
  })
  if (!isConfirmed) return
  useDiscarding.setState((discarding) => setKey(discarding, experimentId, true), true)
  await import('./cleanUpExperiment.ts')
    .then(({ discardExperiment }) => discardExperiment(experimentId))
    .catch(showFailure)
  // Also runs after a failure, which `catch` has already handled. The `true` replaces the state,
  // because a merge would keep the dropped key.
  useDiscarding.setState((discarding) => dropKey(discarding, experimentId), true)
}
