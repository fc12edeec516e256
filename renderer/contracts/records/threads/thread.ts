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

/** The agent's own session, which a later launch can resume. */
export const SessionRefSchema = lazy(() =>
  z.object({
    providerSessionId: text,
    discoveredAt: text,
    executionIdentity: textUnits(1, 256).optional(),
    /** The folder on the host in which the agent last worked in this session. */
    folder: text.optional(),
  }),
)
export type SessionRef = z.infer<typeof SessionRefSchema>

export type SlashCommand = SlashCommandEntry

/** A setting that the running session offers, such as its model. `select` is the only type in use. */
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

/** A turn that was cut off, for example by a restart of the host. */
export const InterruptedTurnSchema = lazy(() =>
  z.looseObject({
    startedAt: text.optional(),
    reason: text.optional(),
    /** Whether the turn was waiting for the user when it was cut off. */
    wasWaiting: flag.optional(),
  }),
)
export type InterruptedTurn = z.infer<typeof InterruptedTurnSchema>

/** A conversation with an agent. Unset optional members are absent, never empty. */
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
    /** Id of the running turn. A request to stop names it, so that it can't stop a later turn. */
    turnId: nonEmpty.optional(),
    lastTurnStartedAt: text.optional(),
    lastTurnEndedAt: text.optional(),
    /** How long the running turn, or else the last one, has waited for the user. */
    turnWaitedMs: z.number().optional(),
    sessionRef: SessionRefSchema.optional(),
    slashCommands: z.array(SlashCommandEntrySchema).optional(),
    sessionConfigOptions: z.array(SessionConfigOptionSchema).nullable().optional(),
    errorMessage: text.optional(),
    interruptedTurn: InterruptedTurnSchema.optional(),
    /** Set if the thread is a candidate in an experiment, and its last turn was stopped or failed. */
    wasCutShort: flag.optional(),
  }),
)
export type Thread = z.infer<typeof ThreadSchema>

/** Whether a candidate in an experiment didn't finish: the user stopped it, it failed, or its host ended. */
export const isCutShort = (thread: Thread | undefined): boolean =>
  thread !== undefined && (thread.wasCutShort === true || thread.interruptedTurn !== undefined)

const turnActive: ReadonlySet<ThreadStatus> = new Set([
  'launching',
  'working',
  'needs_approval',
  'needs_reply',
])

/** Whether an agent is starting or a turn is running, including one that waits for the user. */
export function isTurnActiveStatus(status: ThreadStatus): boolean {
  return turnActive.has(status)
}

/**
 * Whether the agent is only restarting, to be ready for the user's next message. The agent of a new thread is
 * also `launching`, but already has a message to work on. Threads that have worked before have a
 * `sessionRef`, or `canResumeWithConfig` if their session was lost in a revert.
 */
function isThreadWaking({ status, attention, sessionRef, canResumeWithConfig }: Standing): boolean {
  const hasWorked = sessionRef !== undefined || canResumeWithConfig
  return status === 'launching' && attention === 'none' && hasWorked
}

type Standing = Pick<Thread, 'status' | 'attention' | 'sessionRef' | 'canResumeWithConfig'>

/** Whether the agent has work to do, including a turn that waits for the user. */
export function isThreadAtWork(thread: Standing): boolean {
  return isTurnActiveStatus(thread.status) && !isThreadWaking(thread)
}
