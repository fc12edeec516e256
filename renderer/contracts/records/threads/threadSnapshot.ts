import * as z from 'zod'
import { count, lazy, text } from '../../kit.ts'
import {
  BackgroundTaskSchema,
  ContextUsageSchema,
  FollowUpQueueSchema,
  FollowUpSchema,
  HostCompletedTurnSchema,
  HostRuntimeItemSchema,
} from './runtimeEvent.ts'
import { ThreadSchema } from './thread.ts'

/**
 * The state of one thread at `snapshotSeq`: it includes every event up to that number and none after it.
 * `runtimeItems` are the newest items, ordered from old to new. If the cursor isn't null, there are older
 * ones.
 */
export const ThreadSnapshotSchema = lazy(() =>
  z.looseObject({
    thread: ThreadSchema,
    runtimeItems: z.array(HostRuntimeItemSchema),
    runtimeNextCursor: count.nullable(),
    /**
     * Items that are older than `runtimeItems` but not finished: the agent's plan, and running sub-agents.
     * Not every host sends them.
     */
    openItems: z.array(HostRuntimeItemSchema).optional(),
    runtimeResumeCursor: text.optional(),
    runtimeNotice: z.unknown().optional(),
    completedTurns: z.array(HostCompletedTurnSchema),
    completedTurnsNextCursor: text.nullable(),
    contextUsage: ContextUsageSchema.nullable(),
    backgroundTasks: z.array(BackgroundTaskSchema).optional(),
    followUpQueue: FollowUpQueueSchema.nullable().optional(),
    /**
     * A message that the user has sent while the agent is working, and that the agent gets at its next
     * opportunity. Not every host reports it.
     */
    pendingSteer: FollowUpSchema.nullable().optional(),
    snapshotSeq: count,
    updatedAt: text.optional(),
  }),
)
export type ThreadSnapshot = z.infer<typeof ThreadSnapshotSchema>
