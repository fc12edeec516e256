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
 * One thread as its host saw it at `snapshotSeq`: every event up to that number is in it, none after.
 * `runtimeItems` are the newest ones, oldest first; a cursor that is not null says that there are older ones.
 */
export const ThreadSnapshotSchema = lazy(() =>
  z.looseObject({
    thread: ThreadSchema,
    runtimeItems: z.array(HostRuntimeItemSchema),
    runtimeNextCursor: count.nullable(),
    /** Older than these, and not at their end: the agent's plan, and sub-agents at work. Not every host tells them. */
    openItems: z.array(HostRuntimeItemSchema).optional(),
    runtimeResumeCursor: text.optional(),
    runtimeNotice: z.unknown().optional(),
    completedTurns: z.array(HostCompletedTurnSchema),
    completedTurnsNextCursor: text.nullable(),
    contextUsage: ContextUsageSchema.nullable(),
    backgroundTasks: z.array(BackgroundTaskSchema).optional(),
    followUpQueue: FollowUpQueueSchema.nullable().optional(),
    /** The message that the agent takes at its next opportunity. Not every host tells it. */
    pendingSteer: FollowUpSchema.nullable().optional(),
    snapshotSeq: count,
    updatedAt: text.optional(),
  }),
)
export type ThreadSnapshot = z.infer<typeof ThreadSnapshotSchema>
