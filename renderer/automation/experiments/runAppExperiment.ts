/*
 * Checks an outside request against the host's latest experiments, waits for admission and then
 * hands it to the function for its action. A launch needs an id that isn't in use yet, while the
 * other actions need an existing experiment and an unchanged revision. A refused check throws,
 * whereas `ok` tells how the action itself ended.
 */
import type { ExperimentState } from '../../contracts/records/automation/experimentCommand.ts'
import { discardExperiment, retryExperimentCleanup } from './cleanUpExperiment.ts'
import { createExperimentPr } from './createExperimentPr.ts'
import { type ExperimentJudgeSelection, judgeExperiment } from './judgeExperiment.ts'
import { type ExperimentLaunchRequest, launchExperiment } from './launchExperiment.ts'
import { mergeExperimentWinner } from './mergeExperimentWinner.ts'
import { refreshAppExperimentSnapshot } from './rootExperimentAuthority.ts'

type Launch = { action: 'launch' } & Pick<
  ExperimentLaunchRequest,
  'projectId' | 'prompt' | 'baseBranch' | 'segments' | 'candidates'
>
/**
 * The revision covers the whole experiment state, so a change to another experiment also makes the
 * request outdated.
 */
type Action = { experimentId: string; revision: ExperimentState['revision'] } & (
  | { action: 'judge'; selection: ExperimentJudgeSelection }
  | { action: 'create_pr'; threadId: string }
  | { action: 'merge_winner' | 'retry_cleanup' | 'discard' }
)
export type AppExperimentActionInput = Launch | Action

/**
 * Runs an action on an experiment for a caller outside the user interface, such as an agent. Calls `admit`
 * first, which may ask the user for permission. Except for a launch, fails if the experiments have changed
 * since the caller read them, even if that happened during `admit`.
 */
export async function runAppExperiment(
  { input, experimentId }: { input: AppExperimentActionInput; experimentId: string },
  admit: () => Promise<void>,
): Promise<{ experimentId: string; ok: boolean }> {
  const { revision, experiments } = await refreshAppExperimentSnapshot()
  // Looks at own keys only, so an id such as "constructor" doesn't match something inherited.
  const exists = Object.hasOwn(experiments, experimentId)
  if (input.action === 'launch') {
    if (exists) throw new Error('This experiment has already been created.')
    await admit()
    return { experimentId, ok: (await launchExperiment({ ...input, experimentId })) === experimentId }
  }
  // The id is passed twice, in the input and beside it, and both must agree. This comes before
  // `admit`, so an outdated request never asks for permission.
  if (!exists || input.experimentId !== experimentId || input.revision !== revision)
    throw new Error('Experiment revision changed. Read the experiment again.')
  await admit()
  // A request read at revision 12 passes the first check, but fails here if anything raised it to
  // 13 while permission was pending.
  if ((await refreshAppExperimentSnapshot()).revision !== revision)
    throw new Error('Experiment revision changed during admission. Read the experiment again.')
  return { experimentId, ok: await run(input) }
}

function run(input: Action): Promise<boolean> {
  const { experimentId } = input
  switch (input.action) {
    case 'judge':
      return judgeExperiment(experimentId, input.selection)
    case 'merge_winner':
      return mergeExperimentWinner(experimentId)
    case 'create_pr':
      return createExperimentPr(experimentId, input.threadId)
    case 'retry_cleanup':
      return retryExperimentCleanup(experimentId)
    case 'discard':
      return discardExperiment(experimentId)
    default:
      // Fails to compile if an action is added to the type without a case here.
      return input satisfies never
  }
}
