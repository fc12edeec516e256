import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../../kit.ts'

/*
 * The events and items that make up an agent's work. The host builds its history from these events and the
 * client builds its timeline from the same ones, so both must arrive at the same items.
 */

export const RUNTIME_ITEM_TYPES = [
  'user_message',
  'assistant_message',
  'reasoning',
  'plan',
  'goal',
  'error',
  'tool_call',
  'mcp_tool_call',
  'dynamic_tool_call',
  'image_view',
  'command_execution',
  'file_change',
  'web_search',
  'provider_handoff',
  'model_switch',
  'question_answer',
  'pending_request',
] as const
export type KnownRuntimeItemType = (typeof RUNTIME_ITEM_TYPES)[number]
/** Hosts may send types that this client doesn't know. The conversation doesn't show them. */
export type RuntimeItemType = KnownRuntimeItemType | (string & {})

export const RUNTIME_STREAMS = [
  'assistant_text',
  'reasoning_text',
  'plan_text',
  'command_output',
  'file_change_output',
] as const
export type RuntimeStream = (typeof RUNTIME_STREAMS)[number]

export const RuntimePayloadSchema = lazy(() => z.record(z.string(), z.unknown()))
export type RuntimePayload = z.infer<typeof RuntimePayloadSchema>

/** An item as hosts store and send it. Members that only a client needs belong to the client's own type. */
export const HostRuntimeItemSchema = lazy(() =>
  z.looseObject({
    id: nonEmpty,
    type: nonEmpty,
    state: z.enum(['started', 'updated', 'completed']),
    payload: RuntimePayloadSchema,
    streams: z.record(z.string(), text),
    parentItemId: text.optional(),
    detailsDeferred: flag.optional(),
    /** When a tool call that is still running was started, in milliseconds since 1970. */
    startedAt: z.number().optional(),
  }),
)
export type HostRuntimeItem = z.infer<typeof HostRuntimeItemSchema>

export const ContextUsageSchema = lazy(() =>
  z.looseObject({
    usedTokens: z.number(),
    maxTokens: z.number().optional(),
    breakdown: z.array(z.looseObject({ id: text, label: text, tokens: z.number() })).optional(),
  }),
)
export type ContextUsage = z.infer<typeof ContextUsageSchema>

const TaskActionSchema = lazy(() => z.looseObject({ id: nonEmpty, payload: RuntimePayloadSchema.optional() }))

export const BackgroundTaskSchema = lazy(() =>
  z.looseObject({
    taskId: nonEmpty,
    kind: z.enum(['command', 'other']),
    category: z.enum(['command', 'monitor', 'tool', 'agent', 'workflow', 'other']),
    description: text,
    command: text.optional(),
    /** In milliseconds since 1970, like `lastProgressAt`. */
    startedAt: z.number().optional(),
    lastProgressAt: z.number().optional(),
    progress: text.optional(),
    stopAction: TaskActionSchema.optional(),
    outputAction: TaskActionSchema.optional(),
  }),
)
export type BackgroundTask = z.infer<typeof BackgroundTaskSchema>

export const TurnStateSchema = lazy(() => z.enum(['completed', 'interrupted', 'cancelled', 'failed']))
export type TurnState = z.infer<typeof TurnStateSchema>

const threadId = nonEmpty
const itemId = nonEmpty

export const RuntimeEventSchema = lazy(() =>
  z.discriminatedUnion('type', [
    z.object({
      type: z.literal('item.started'),
      threadId,
      itemId,
      itemType: nonEmpty,
      payload: RuntimePayloadSchema,
      parentItemId: text.optional(),
    }),
    z.object({ type: z.literal('item.updated'), threadId, itemId, payload: RuntimePayloadSchema }),
    z.object({
      type: z.literal('item.completed'),
      threadId,
      itemId,
      payload: RuntimePayloadSchema.optional(),
    }),
    z.object({
      type: z.literal('content.delta'),
      threadId,
      itemId,
      stream: nonEmpty,
      delta: text,
      replace: flag.optional(),
    }),
    z.object({
      type: z.literal('runtime.truncated'),
      threadId,
      itemId,
      removedCompletedTurnAnchors: z.array(nonEmpty),
    }),
    z.looseObject({ type: z.literal('session.started'), threadId }),
    z.looseObject({ type: z.literal('session.exited'), threadId }),
    z.object({ type: z.literal('warning'), threadId, message: text, presentation: text.optional() }),
    z.object({ type: z.literal('error'), threadId, message: text, reason: text.optional() }),
    z.object({
      type: z.literal('background_tasks.changed'),
      threadId,
      tasks: z.array(BackgroundTaskSchema).nullable(),
    }),
    z.looseObject({ type: z.literal('usage.spent'), threadId }),
    z.looseObject({ type: z.literal('turn.started'), threadId }),
    z.looseObject({ type: z.literal('turn.completed'), threadId, state: TurnStateSchema }),
    z.object({ type: z.literal('context.updated'), threadId, usage: ContextUsageSchema }),
    z.object({
      type: z.literal('request.opened'),
      threadId,
      requestId: nonEmpty,
      requestType: nonEmpty,
      payload: RuntimePayloadSchema,
    }),
    z.object({ type: z.literal('request.resolved'), threadId, requestId: nonEmpty }),
  ]),
)
export type RuntimeEvent = z.infer<typeof RuntimeEventSchema>
export type RuntimeEventOf<T extends RuntimeEvent['type']> = Extract<RuntimeEvent, { type: T }>

/** Events of one thread, in the order in which the host sent them. */
export type RuntimeEventBatch = { threadId: string; events: RuntimeEvent[] }

/**
 * The parts of an agent's request to the user that the client shows. The shape of `details` depends on the
 * request's type.
 */
export const runtimeRequestPayloadSchema = lazy(() =>
  z.looseObject({
    summary: text.optional(),
    /** The name of the agent that asks, if the thread's own agent has delegated a task to it. */
    asker: text.optional(),
    details: z.unknown().optional(),
    options: z
      .array(
        z.looseObject({
          optionId: nonEmpty,
          label: text,
          description: text.optional(),
          kind: text.optional(),
        }),
      )
      .optional(),
    multiSelect: flag.optional(),
  }),
)
export type RuntimeRequestPayload = z.infer<typeof runtimeRequestPayloadSchema>

/** A finished turn as hosts send it. The client converts the times to numbers. */
export const HostCompletedTurnSchema = lazy(() =>
  z.object({
    startedAt: text,
    endedAt: text,
    anchorItemId: nonEmpty.nullable(),
    /** How long the turn waited for the user. */
    waitedMs: z.number().optional(),
    /** Whether the user stopped the turn. */
    wasStopped: z.literal(true).optional(),
  }),
)
export type HostCompletedTurn = z.infer<typeof HostCompletedTurnSchema>

export const FollowUpSchema = lazy(() =>
  z.looseObject({
    id: nonEmpty,
    prompt: text,
    segments: z.array(z.unknown()).optional(),
    stagedAt: z.union([text, count]),
  }),
)
export const FollowUpQueueSchema = lazy(() =>
  z.looseObject({ items: z.array(FollowUpSchema), paused: flag.optional() }),
)
export type FollowUp = z.infer<typeof FollowUpSchema>
export type FollowUpQueue = z.infer<typeof FollowUpQueueSchema>
