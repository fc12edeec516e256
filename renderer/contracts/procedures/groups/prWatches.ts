import * as z from 'zod'
import { nonEmpty } from '../../kit.ts'
import { type PrWatch, prWatchMembers } from '../../records/automation/prWatch.ts'
import { PrReviewScopeSchema } from '../../records/git/pullRequest.ts'
import { ModelSelectionSchema } from '../../records/threads/threadConfig.ts'
import { defineProcedureGroup, unchecked } from '../define.ts'

const onPr = () => z.object({ projectId: nonEmpty, prNumber: z.int().min(1) })

export const prWatchProcedures = defineProcedureGroup('main-local', {
  getPrWatch: { payload: onPr, result: unchecked<PrWatch | null>(), adapter: 'project' },
  /** Checks the pull request now instead of at the next scheduled time. */
  checkPrWatch: { payload: onPr, adapter: 'project' },
  upsertPrWatch: {
    payload: () => z.object(prWatchMembers()),
    result: unchecked<PrWatch>(),
    adapter: 'project',
  },
  upsertForgePrWatch: {
    payload: () => z.object({ ...prWatchMembers(), reviewScope: PrReviewScopeSchema }),
    result: unchecked<PrWatch>(),
    adapter: 'project',
  },
  deletePrWatch: { payload: onPr, adapter: 'project' },
  /** Chooses the agent that handles all watched pull requests of the project. */
  syncPrWatchAgent: {
    payload: () => z.object({ projectId: nonEmpty, agentKind: nonEmpty, config: ModelSelectionSchema }),
    adapter: 'project',
  },
})
