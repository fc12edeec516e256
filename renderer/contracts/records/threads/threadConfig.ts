import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text, textUnits } from '../../kit.ts'

export const ConversationModeSchema = lazy(() => z.enum(['agent', 'plan', 'autopilot']))
export type ConversationMode = z.infer<typeof ConversationModeSchema>

export const PresentationModeSchema = lazy(() => z.enum(['terminal', 'gui']))
export type PresentationMode = z.infer<typeof PresentationModeSchema>

export const CrewPolicySchema = lazy(() => z.enum(['crew-only', 'crew-first']))
export type CrewPolicy = z.infer<typeof CrewPolicySchema>

const agentSelection = () => ({
  agentKind: textUnits(1, 128),
  model: textUnits(1, 256),
  effort: textUnits(1, 64).optional(),
  fast: flag.optional(),
  contextSize: textUnits(1, 64).optional(),
})

/**
 * The agent and model for a role in a crew. Rejects unknown members. Use `OpenAgentSelectionSchema` for the
 * crew's leader, because newer clients may add members there.
 */
export const AgentSelectionSchema = lazy(() => z.strictObject(agentSelection()))
export const OpenAgentSelectionSchema = lazy(() => z.object(agentSelection()))
export type AgentSelection = z.infer<typeof AgentSelectionSchema>

const crewRole = () => ({
  id: z.string().regex(/^[a-z0-9][a-z0-9-]{0,31}$/),
  label: textUnits(1, 24),
  brief: textUnits(0, 160).optional(),
  noEdits: z.literal(true).optional(),
  selection: AgentSelectionSchema,
  fallbacks: z.array(AgentSelectionSchema).max(3).optional(),
  parallel: z.int().min(1).max(4).optional(),
})

export const CrewRoleSchema = lazy(() => z.strictObject(crewRole()))
export const OpenCrewRoleSchema = lazy(() => z.object(crewRole()))
export type CrewRole = z.infer<typeof CrewRoleSchema>

export const CrewBindingSchema = lazy(() =>
  z.strictObject({
    version: z.literal(1),
    crewId: textUnits(1, 64).optional(),
    name: textUnits(1, 40).optional(),
    policy: CrewPolicySchema,
    roles: z.array(CrewRoleSchema).min(1).max(6),
  }),
)
export type CrewBinding = z.infer<typeof CrewBindingSchema>

/**
 * The crew of a thread, which a newer client has stored in a format that this one can't read. It is kept
 * unchanged for the newer client.
 */
const NewerCrewBindingSchema = lazy(() => z.looseObject({ version: z.int().min(2) }))
export const CrewMemberSchema = lazy(() => z.union([CrewBindingSchema, NewerCrewBindingSchema]).nullable())
export type CrewMember = z.infer<typeof CrewMemberSchema>

export const CrewSchema = lazy(() =>
  z.object({
    id: textUnits(1, 64),
    name: textUnits(1, 40),
    lead: OpenAgentSelectionSchema,
    roles: z.array(OpenCrewRoleSchema).min(1).max(6),
    policy: CrewPolicySchema,
    updatedAt: count.optional(),
    favorite: flag.optional(),
    lastUsedAt: count.optional(),
  }),
)
export type Crew = z.infer<typeof CrewSchema>

export const SelectionOwnerSchema = lazy(() =>
  z.strictObject({
    agentKind: nonEmpty,
    agentInstanceId: nonEmpty.optional(),
    presentationMode: PresentationModeSchema,
  }),
)

export const InertValuesSchema = lazy(() =>
  z
    .strictObject({
      effort: text.optional(),
      fast: flag.optional(),
      thinking: flag.optional(),
      contextSize: text.optional(),
    })
    .refine(
      (values) => Object.values(values).some((value) => value !== undefined),
      'must fix at least one value',
    ),
)

/**
 * Set if the selected model is a variant of a model family, which is shown as a single model. The variant
 * determines some settings, such as the effort, so the user can't change these separately.
 */
export const SelectionBindingSchema = lazy(() =>
  z.strictObject({
    version: z.literal(1),
    kind: z.literal('family-member'),
    owner: SelectionOwnerSchema,
    model: nonEmpty,
    inertValues: InertValuesSchema,
  }),
)
export type SelectionBinding = z.infer<typeof SelectionBindingSchema>

export const OverrideMapSchema = lazy(() => z.record(nonEmpty, flag))
export type OverrideMap = z.infer<typeof OverrideMapSchema>

/** The settings with which an agent runs a thread. */
export const ThreadConfigSchema = lazy(() =>
  z.object({
    model: nonEmpty,
    effort: text.optional(),
    contextSize: text.optional(),
    fast: flag.optional(),
    thinking: flag.optional(),
    workflows: flag.optional(),
    selectionBinding: SelectionBindingSchema.optional(),
    crew: CrewMemberSchema.optional(),
    mode: ConversationModeSchema.optional(),
    approvalPolicy: text.optional(),
    /** Paths below the thread's folder that the agent may edit without approval, unlike other files. */
    freeEdits: z.array(nonEmpty).optional(),
    approvalsReviewer: text.optional(),
    sandboxMode: text.optional(),
    browserMcp: flag.optional(),
    crossagentMcp: flag.optional(),
    computerUse: flag.optional(),
    chromeMcp: flag.optional(),
    mcpServerOverrides: OverrideMapSchema.optional(),
    pluginOverrides: OverrideMapSchema.optional(),
    executionEnvironment: z.object({ kind: z.literal('wsl'), distro: nonEmpty }).optional(),
    importedFrom: z.object({ path: nonEmpty, importedAt: nonEmpty }).optional(),
  }),
)
export type ThreadConfig = z.infer<typeof ThreadConfigSchema>

/**
 * What an agent may do without asking. Changes also apply to messages that are already waiting for the agent.
 * All other settings stay as they were when the user sent the message.
 */
export const ThreadPermissionsSchema = lazy(() =>
  ThreadConfigSchema.pick({ mode: true, approvalPolicy: true, approvalsReviewer: true, sandboxMode: true }),
)
export type ThreadPermissions = z.infer<typeof ThreadPermissionsSchema>

export function permissionsOf(config: ThreadPermissions): ThreadPermissions {
  const { mode, approvalPolicy, approvalsReviewer, sandboxMode } = config
  const permissions = { mode, approvalPolicy, approvalsReviewer, sandboxMode }
  return Object.fromEntries(Object.entries(permissions).filter(([, value]) => value !== undefined))
}

/**
 * Returns the config with these permissions instead of its own. Any that are missing in `permissions` return
 * to the agent's default.
 */
export function withPermissions(config: ThreadConfig, permissions: ThreadPermissions): ThreadConfig {
  const {
    mode: _mode,
    approvalPolicy: _policy,
    approvalsReviewer: _reviewer,
    sandboxMode: _box,
    ...rest
  } = config
  return { ...rest, ...permissionsOf(permissions) }
}

/** The model that the settings store for one kind of task, such as writing titles, with its options. */
export const ModelSelectionSchema = lazy(() =>
  z.object({
    model: text,
    effort: text.optional(),
    fast: flag.optional(),
    thinking: flag.optional(),
    contextSize: text.optional(),
    selectionBinding: SelectionBindingSchema.optional(),
  }),
)
export type ModelSelection = z.infer<typeof ModelSelectionSchema>

/** The agent and settings selected in the draft of a new thread. `model` may still be empty. */
export const DraftSelectionSchema = lazy(() =>
  ThreadConfigSchema.extend({
    model: text,
    agentKind: nonEmpty,
    worktreeMode: flag.optional(),
  }),
)
export type DraftSelection = z.infer<typeof DraftSelectionSchema>

/**
 * Returns the config for a thread that moves to another machine, without the members that only apply to the
 * old one, such as its WSL distribution, MCP servers and plugins.
 */
export function transferDestinationConfig(config: ThreadConfig): ThreadConfig {
  const {
    executionEnvironment: _environment,
    mcpServerOverrides: _servers,
    pluginOverrides: _plugins,
    importedFrom: _origin,
    ...portable
  } = config
  return portable
}
