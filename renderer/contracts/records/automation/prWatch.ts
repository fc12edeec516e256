import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'
import { PrReviewScopeSchema } from '../git/pullRequest.ts'
import { ThreadConfigSchema } from '../threads/threadConfig.ts'

/** What a client sets when it asks the host to watch a pull request. The host adds the results. */
export const prWatchMembers = () => ({
  projectId: nonEmpty,
  prNumber: z.int().positive(),
  headBranch: text,
  worktreePath: nonEmpty.optional(),
  watchEnabled: flag,
  /** Whether the host may also merge the pull request. Otherwise it only lets an agent fix it. */
  autoMerge: flag,
  agentKind: nonEmpty,
  config: ThreadConfigSchema,
})

/** Watches one pull request: an agent fixes its problems, and the host may merge it. */
export const PrWatchSchema = lazy(() =>
  z.object({
    ...prWatchMembers(),
    reviewScope: PrReviewScopeSchema.optional(),
    reviewScopeUnsupported: flag.optional(),
    /**
     * Why the host can't watch the pull request: `duplicate-project-watches`, `agent-unavailable`, or a
     * reason that this client doesn't know.
     */
    blockedReason: text.optional(),
    lastError: text.optional(),
    activeThreadId: nonEmpty.optional(),
  }),
)
export type PrWatch = z.infer<typeof PrWatchSchema>
