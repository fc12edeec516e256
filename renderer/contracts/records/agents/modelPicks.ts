import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text, textUnits } from '../../kit.ts'
import { PresentationModeSchema } from '../threads/threadConfig.ts'

/*
 * What the settings remember about the user's choices of models, and about which agent should get which task
 * when agents delegate work.
 */

/**
 * A favourite or recently used model. It is identified by the agent's kind, the model, and whether the agent
 * runs in a chat or in a terminal.
 */
export const ModelPickSchema = lazy(() =>
  z.object({
    agentKind: nonEmpty,
    modelId: nonEmpty,
    presentationMode: PresentationModeSchema.default('terminal'),
    /** The effort that an older model id included. Otherwise absent. */
    effort: text.optional(),
    lastUsedAt: count.optional(),
  }),
)
export type ModelPick = z.infer<typeof ModelPickSchema>

const selectionUsage = () => ({
  agentKind: nonEmpty,
  modelId: nonEmpty,
  effort: text.optional(),
  fast: flag.default(false),
  count: z.int().positive(),
  lastUsedAt: count,
})

export const SelectionUsageSchema = lazy(() => z.object(selectionUsage()))
export type SelectionUsage = z.infer<typeof SelectionUsageSchema>

export const TaskTagSchema = lazy(() => textUnits(1, 32))

/**
 * What the app remembers about a task that one agent delegated to another: the task's tags, and which parts
 * of the selection the delegating agent named itself. The host chose the others.
 */
const learnedFrom = () => ({
  tags: z.array(TaskTagSchema).max(5).optional(),
  explicitFields: z.object({ provider: flag, model: flag, effort: flag, fast: flag }).optional(),
})

export const CrossagentSelectionUsageSchema = lazy(() => z.object({ ...selectionUsage(), ...learnedFrom() }))
export type CrossagentSelectionUsage = z.infer<typeof CrossagentSelectionUsageSchema>

const id = lazy(() => textUnits(1, 256))

/** Identifies a remembered choice of a model for a kind of task, so that the user can edit or delete it. */
export const CrossagentMemoryEntryKeySchema = lazy(() =>
  z.object({ agentKind: id, modelId: id, effort: text.optional(), fast: flag, ...learnedFrom() }),
)
export type CrossagentMemoryEntryKey = z.infer<typeof CrossagentMemoryEntryKeySchema>

const routingTarget = () => ({
  agentKind: id,
  modelId: id.optional(),
  effort: id.optional(),
  fast: flag.optional(),
})
export const RoutingTargetSchema = lazy(() => z.object(routingTarget()))
export type RoutingTarget = z.infer<typeof RoutingTargetSchema>

/**
 * Sends tasks with these tags to this agent, regardless of earlier choices, unless the delegating agent names
 * an agent or a model itself. An override is identified by its tags.
 */
export const RoutingOverrideSchema = lazy(() =>
  z.object({
    tags: z.array(TaskTagSchema).min(1).max(5),
    ...routingTarget(),
    fallbacks: z.array(RoutingTargetSchema).max(3).optional(),
    /** When to use a fallback model: only if the agent fails to start, or after any failure. */
    retryMode: z.enum(['startup', 'any-failure']).optional(),
    updatedAt: count,
  }),
)
export type RoutingOverride = z.infer<typeof RoutingOverrideSchema>

/** The effort and speed that the user last chose for a model. */
export const ModelPreferenceSchema = lazy(() => z.object({ effort: text.optional(), fast: flag.optional() }))
export type ModelPreference = z.infer<typeof ModelPreferenceSchema>

/**
 * What an agent's hook plugin supports, according to the last check. This plugin reports what the agent does
 * in a terminal.
 */
export const HookSupportSchema = lazy(() =>
  z.object({
    agentBinaryVersion: text,
    pluginVersion: text,
    protocolVersion: z.int().positive(),
    platform: text,
    verifiedAt: text,
    supportsL1: flag,
  }),
)
export type HookSupport = z.infer<typeof HookSupportSchema>
