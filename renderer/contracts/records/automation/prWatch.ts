import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'
import { PrReviewScopeSchema } from '../git/pullRequest.ts'
import { ThreadConfigSchema } from '../threads/threadConfig.ts'

/** What a client sets on a watch; the host keeps it and adds what became of it. */
export const prWatchMembers = () => ({
  projectId: nonEmpty,
  prNumber: z.int().positive(),
  headBranch: text,
  worktreePath: nonEmpty.optional(),
  watchEnabled: flag,
  /** The host may also merge, not only let an agent fix. */
  autoMerge: flag,
  agentKind: nonEmpty,
  config: ThreadConfigSchema,
})

/** A standing order for one pull request: an agent fixes it, and the host may merge it. */
export const PrWatchSchema = lazy(() =>
  z.object({
    ...prWatchMembers(),
    reviewScope: PrReviewScopeSchema.optional(),
    reviewScopeUnsupported: flag.optional(),
    /** `duplicate-project-watches`, `agent-unavailable`, or a reason this client doesn't know. */
    blockedReason: text.optional(),
    lastError: text.optional(),
    activeThreadId: nonEmpty.optional(),
  }),
)
export type PrWatch = z.infer<typeof PrWatchSchema>
