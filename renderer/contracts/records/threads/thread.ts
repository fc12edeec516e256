import * as z from 'zod'
import { flag, lazy, nonEmpty, text, textUnits } from '../../kit.ts'
import { SlashCommandEntrySchema, type SlashCommandEntry } from '../agents/capabilities.ts'
import { PresentationModeSchema, ThreadConfigSchema } from './threadConfig.ts'

export const ThreadStatusSchema = lazy(() =>
  z.enum(['inactive', 'launching', 'working', 'idle', 'finished', 'needs_approval', 'needs_reply', 'error']),
)
export type ThreadStatus = z.infer<typeof ThreadStatusSchema>

export const ThreadAttentionSchema = lazy(() =>
  z.enum(['none', 'working', 'needs_approval', 'needs_reply', 'error']),
)
export type ThreadAttention = z.infer<typeof ThreadAttentionSchema>

export const ThreadStatusSourceSchema = lazy(() => z.enum(['terminal', 'server']))
export type ThreadStatusSource = z.infer<typeof ThreadStatusSourceSchema>

/** The agent's own session, which a later launch can take up again. */
export const SessionRefSchema = lazy(() =>
  z.object({
    providerSessionId: text,
    discoveredAt: text,
    executionIdentity: textUnits(1, 256).optional(),
    /** Where the agent worked in it last, on its host. */
    folder: text.optional(),
  }),
)
export type SessionRef = z.infer<typeof SessionRefSchema>

export type SlashCommand = SlashCommandEntry

/** A choice that the live session itself offers, such as its model. `select` is the only type in use. */
export const SessionConfigOptionSchema = lazy(() =>
  z.looseObject({
    type: text,
    role: text.optional(),
    currentValue: text.optional(),
    values: z.array(z.looseObject({ value: text, name: text.optional(), group: text.optional() })).optional(),
    groups: z.array(z.looseObject({ id: text, name: text.optional() })).optional(),
  }),
)
export type SessionConfigOption = z.infer<typeof SessionConfigOptionSchema>

/** The host's record of a turn that was cut off, by a restart for instance. */
export const InterruptedTurnSchema = lazy(() =>
  z.looseObject({
    startedAt: text.optional(),
    reason: text.optional(),
    /** It waited for the user. */
    wasWaiting: flag.optional(),
  }),
)
export type InterruptedTurn = z.infer<typeof InterruptedTurnSchema>

/** One agent conversation. Optional members are absent rather than empty. */
export const ThreadSchema = lazy(() =>
  z.looseObject({
    id: nonEmpty,
    projectId: nonEmpty,
    workspaceId: nonEmpty.optional(),
    remoteServerId: nonEmpty.optional(),
    remoteId: nonEmpty.optional(),
    title: text,
    agentKind: nonEmpty,
    agentInstanceId: nonEmpty.optional(),
    config: ThreadConfigSchema,
    status: ThreadStatusSchema,
    attention: ThreadAttentionSchema,
    canResumeWithConfig: flag,
    archived: flag,
    archivedAt: text.optional(),
    done: flag,
    doneAt: text.optional(),
    starred: flag,
    presentationMode: PresentationModeSchema,
    threadStatusSource: ThreadStatusSourceSchema.optional(),
    worktreePath: nonEmpty.optional(),
    worktreeBranch: nonEmpty.optional(),
    groupId: nonEmpty.optional(),
    groupName: text.optional(),
    parentThreadId: nonEmpty.optional(),
    forkedFrom: z.looseObject({ threadId: nonEmpty, throughItemId: nonEmpty.optional() }).optional(),
    prNumber: z.number().optional(),
    createdAt: text,
    updatedAt: text,
    activeTurnStartedAt: text.optional(),
    /** The running turn, by which a request to stop names what it means. */
    turnId: nonEmpty.optional(),
    lastTurnStartedAt: text.optional(),
    lastTurnEndedAt: text.optional(),
    /** For how long the running turn, or else the last one, has waited for the user. */
    turnWaitedMs: z.number().optional(),
    sessionRef: SessionRefSchema.optional(),
    slashCommands: z.array(SlashCommandEntrySchema).optional(),
    sessionConfigOptions: z.array(SessionConfigOptionSchema).nullable().optional(),
    errorMessage: text.optional(),
    interruptedTurn: InterruptedTurnSchema.optional(),
    /** Of a candidate whose last turn was stopped or failed. */
    wasCutShort: flag.optional(),
  }),
)
export type Thread = z.infer<typeof ThreadSchema>

/** Whether a candidate's work was broken off, by the user, a failure or the end of its host. */
export const isCutShort = (thread: Thread | undefined): boolean =>
  thread !== undefined && (thread.wasCutShort === true || thread.interruptedTurn !== undefined)

const turnActive: ReadonlySet<ThreadStatus> = new Set([
  'launching',
  'working',
  'needs_approval',
  'needs_reply',
])

/** Whether a turn is under way, waiting for the user included, or an agent starts. */
export function isTurnActiveStatus(status: ThreadStatus): boolean {
  return turnActive.has(status)
}

/**
 * Whether its agent only starts again, to be there when the user writes: nobody has asked it anything. A message that waits
 * for its worktree is work to the host. After a revert there is no session to tell an earlier conversation by.
 */
function isThreadWaking({ status, attention, sessionRef, canResumeWithConfig }: Standing): boolean {
  const hasWorked = sessionRef !== undefined || canResumeWithConfig
  return status === 'launching' && attention === 'none' && hasWorked
}

type Standing = Pick<Thread, 'status' | 'attention' | 'sessionRef' | 'canResumeWithConfig'>

/** Whether its agent has something to do, waiting for the user included. */
export function isThreadAtWork(thread: Standing): boolean {
  return isTurnActiveStatus(thread.status) && !isThreadWaking(thread)
}
