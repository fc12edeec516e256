import * as z from 'zod'
import { count, flag, nonEmpty, text, textUnits } from '../kit.ts'
import { PresentationModeSchema } from './threadConfig.ts'

/*
 * What a host remembers about the models its user picks, and how the crossagents server, which lets one agent hand
 * a task to another, should choose among them.
 */

/** A favourite or a recent model. Agent kind, model and presentation mode together identify it. */
export const ModelPickSchema = z.object({
  agentKind: nonEmpty,
  modelId: nonEmpty,
  presentationMode: PresentationModeSchema.default('terminal'),
  lastUsedAt: count.optional(),
})
export type ModelPick = z.infer<typeof ModelPickSchema>

/** The effort and fast flag last chosen for a model. */
export const ModelPreferenceSchema = z.object({ effort: text.optional(), fast: flag.optional() })
export type ModelPreference = z.infer<typeof ModelPreferenceSchema>

/** How often launches used a selection. */
export const SelectionUsageSchema = z.object({
  agentKind: nonEmpty,
  modelId: nonEmpty,
  effort: text.optional(),
  fast: flag.default(false),
  count: z.int().positive(),
  lastUsedAt: count,
})
export type SelectionUsage = z.infer<typeof SelectionUsageSchema>

const taskTag = textUnits(1, 32)
export const TaskTagsSchema = z.array(taskTag).max(5)

/** Which parts of a selection the user or the agent named, rather than left to the routing. */
export const ExplicitFieldsSchema = z.object({ provider: flag, model: flag, effort: flag, fast: flag })

/** One thing that the routing learned: this selection did tasks with these tags. */
export const CrossagentSelectionUsageSchema = SelectionUsageSchema.extend({
  tags: TaskTagsSchema.optional(),
  explicitFields: ExplicitFieldsSchema.optional(),
})
export type CrossagentSelectionUsage = z.infer<typeof CrossagentSelectionUsageSchema>

const routingText = textUnits(1, 256)

export const CrossagentMemoryEntryKeySchema = z.object({
  agentKind: routingText,
  modelId: routingText,
  effort: text.optional(),
  fast: flag,
  tags: TaskTagsSchema.optional(),
  explicitFields: ExplicitFieldsSchema.optional(),
})
export type CrossagentMemoryEntryKey = z.infer<typeof CrossagentMemoryEntryKeySchema>

export const RoutingTargetSchema = z.object({
  agentKind: routingText,
  modelId: routingText.optional(),
  effort: routingText.optional(),
  fast: flag.optional(),
})
export type RoutingTarget = z.infer<typeof RoutingTargetSchema>

/** The user's own choice for tasks with these tags, which identify it. */
export const RoutingOverrideSchema = RoutingTargetSchema.extend({
  tags: z.array(taskTag).min(1).max(5),
  fallbacks: z.array(RoutingTargetSchema).max(3).optional(),
  /** Whether a fallback takes over only when the target fails to start. */
  retryMode: z.enum(['startup', 'any-failure']).optional(),
  updatedAt: count,
})
export type RoutingOverride = z.infer<typeof RoutingOverrideSchema>

/** What an agent's hook plugin was seen to support, with the versions it was seen in. */
export const HookSupportSchema = z.object({
  agentBinaryVersion: text,
  pluginVersion: text,
  protocolVersion: z.int().positive(),
  platform: text,
  verifiedAt: text,
  supportsL1: flag,
})
export type HookSupport = z.infer<typeof HookSupportSchema>
