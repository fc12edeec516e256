import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../../kit.ts'
import {
  ConversationModeSchema,
  PresentationModeSchema,
  type PresentationMode,
} from '../threads/threadConfig.ts'

/*
 * What an agent can do, as its host reports it. Members that the host leaves out get their defaults here, so
 * that readers never have to check for absent lists.
 */

const textMap = lazy(() => z.record(text, text))
const idList = lazy(() => z.array(nonEmpty))
const idListMap = lazy(() => z.record(text, idList))

export const CapabilityOptionSchema = lazy(() =>
  z.object({
    id: nonEmpty,
    label: nonEmpty,
    description: nonEmpty.optional(),
    tooltipDescription: nonEmpty.optional(),
  }),
)
export type CapabilityOption = z.infer<typeof CapabilityOptionSchema>

/** The model of agents that offer no choice, because threads always need the name of one. */
export const OWN_MODEL: CapabilityOption = { id: 'default', label: 'Default' }

/**
 * Whether this is the name of a model before the agent was set up. Until then, `OWN_MODEL` stands for whatever
 * the agent chooses. Some agents later offer a real model with the same name.
 */
export const isModelBeforeSetup = (model: string, offered: readonly CapabilityOption[] = []): boolean =>
  model === OWN_MODEL.id && !offered.some(({ id }) => id === model)

/** Whether messages reach the running agent through its terminal or through its own server. */
export const LiveInputModeSchema = lazy(() => z.enum(['terminal', 'server']))
export type LiveInputMode = z.infer<typeof LiveInputModeSchema>

/**
 * Values of other settings that have no effect once the user has chosen a model from this family of models.
 */
export const RedundantValuesSchema = lazy(() =>
  z.strictObject({
    effort: z.array(text).optional(),
    fast: z.array(flag).optional(),
    thinking: z.array(flag).optional(),
    contextSize: z.array(text).optional(),
  }),
)

const FamilyBindingSchema = lazy(() => z.enum(['model', 'config']))

export const ModelFamilySelectorSchema = lazy(() =>
  z.object({
    id: nonEmpty,
    labelKey: nonEmpty,
    options: z.array(z.object({ id: nonEmpty, label: nonEmpty })).min(1),
  }),
)
export type ModelFamilySelector = z.infer<typeof ModelFamilySelectorSchema>

/**
 * Several models that a picker shows as one, such as variants for each level of effort. `bindings` says what
 * determines the effort and fast mode: the chosen model (`model`) or the thread's configuration (`config`).
 */
export const ModelFamilySchema = lazy(() =>
  z.object({
    model: nonEmpty,
    label: nonEmpty,
    selectors: z.array(ModelFamilySelectorSchema),
    bindings: z.object({ effort: FamilyBindingSchema, fast: FamilyBindingSchema }),
    redundantValues: RedundantValuesSchema.optional(),
    members: z
      .array(
        z.object({
          model: nonEmpty,
          /** The options that a user selects to get this model, each keyed by the id of its selector. */
          selections: textMap,
          effort: text.optional(),
          fast: flag.optional(),
        }),
      )
      .min(1),
  }),
)
export type ModelFamily = z.infer<typeof ModelFamilySchema>

export const SlashCommandEntrySchema = lazy(() =>
  z.object({
    id: nonEmpty,
    label: nonEmpty,
    description: text.optional(),
    argumentHint: text.optional(),
    section: z.literal('skills').optional(),
    skillName: nonEmpty.optional(),
    skillPath: nonEmpty.optional(),
    skillInvocation: nonEmpty.optional(),
    skillProvider: nonEmpty.optional(),
    skillScope: z.enum(['global', 'project']).optional(),
    pluginId: nonEmpty.optional(),
    pluginName: nonEmpty.optional(),
    /** The project's folder, if the command only exists in one project. */
    folder: nonEmpty.optional(),
  }),
)
export type SlashCommandEntry = z.infer<typeof SlashCommandEntrySchema>

/** A setting that only this agent has. It is passed to the agent as environment variables. */
export const AgentSettingDefSchema = lazy(() => {
  const common = { key: nonEmpty, label: nonEmpty, description: text, platforms: z.array(text).optional() }
  return z.discriminatedUnion('type', [
    z.object({ ...common, type: z.literal('toggle'), env: textMap, default: flag }),
    z.object({
      ...common,
      type: z.literal('select'),
      envVar: nonEmpty,
      default: text,
      options: z.array(CapabilityOptionSchema),
    }),
  ])
})
export type AgentSettingDef = z.infer<typeof AgentSettingDefSchema>

/** The settings with which this agent doesn't ask for permissions. */
export const BypassPermissionsSchema = lazy(() =>
  z.object({
    approvalPolicy: text.optional(),
    sandboxMode: text.optional(),
    preferDeclaredApprovalPolicy: flag.optional(),
  }),
)
export type BypassPermissions = z.infer<typeof BypassPermissionsSchema>

/**
 * Whether the agent can get MCP servers, determined separately for the terminal and the graphical view:
 * never, only at launch, or always.
 */
export const McpReachSchema = lazy(() => z.enum(['none', 'launch', 'always']))
export type McpReach = z.infer<typeof McpReachSchema>
export const McpScopeSchema = lazy(() =>
  z.object({
    terminal: McpReachSchema.optional(),
    gui: McpReachSchema.optional(),
  }),
)
export type McpScope = z.infer<typeof McpScopeSchema>

/** Slash commands whose arguments can be used to generate a thread's title. */
export const ThreadTitleCommandSchema = lazy(() =>
  z.object({
    command: nonEmpty,
    argumentSubcommands: idList.optional(),
    controlArguments: idList.optional(),
  }),
)
export type ThreadTitleCommand = z.infer<typeof ThreadTitleCommandSchema>

/** The capabilities that an agent can declare separately for the terminal and for the graphical view. */
function buildPresentationShape() {
  const options = z.array(CapabilityOptionSchema)
  return {
    runtimeLabel: nonEmpty.optional(),
    showRuntimeLabelInPicker: flag.optional(),
    models: options.optional(),
    defaultHiddenModels: idList.optional(),
    efforts: idList.optional(),
    defaultEffort: text.optional(),
    modelEfforts: idListMap.optional(),
    modelDefaultEfforts: textMap.optional(),
    subProviders: options.optional(),
    modelSubProvider: textMap.optional(),
    modelFamilies: z.array(ModelFamilySchema).optional(),
    contextSizes: options.optional(),
    modelContextSizes: idListMap.optional(),
    defaultContextSize: text.optional(),
    contextSizeChangeReloadsSession: flag.optional(),
    contextSizeReloadStopsSubagents: flag.optional(),
    fastModels: idList.optional(),
    fastDisabledReason: text.optional(),
    thinkingModels: idList.optional(),
    workflowModels: idList.optional(),
    workflowLabel: nonEmpty.optional(),
    modes: z.array(ConversationModeSchema).optional(),
    approvalPolicies: options.optional(),
    sandboxModes: options.optional(),
    defaultApprovalPolicy: text.optional(),
    defaultApprovalsReviewer: text.optional(),
    defaultSandboxMode: text.optional(),
    supportsResume: flag.optional(),
    supportsDirectInput: flag.optional(),
    liveInputMode: LiveInputModeSchema.optional(),
    presentationMode: PresentationModeSchema.optional(),
    presentationModes: z.array(PresentationModeSchema).optional(),
    requiresTerminalFocusBeforeInput: flag.optional(),
    bypassPermissions: BypassPermissionsSchema.optional(),
    settingDefs: z.array(AgentSettingDefSchema).optional(),
    slashCommands: z.array(SlashCommandEntrySchema).optional(),
    disabledSkillNames: idList.optional(),
  }
}

export const PresentationCapabilitiesSchema = lazy(() => z.object(buildPresentationShape()))
export type PresentationCapabilities = z.infer<typeof PresentationCapabilitiesSchema>

export const ProviderCapabilitiesSchema = lazy(() =>
  z.object({
    ...buildPresentationShape(),
    models: z.array(CapabilityOptionSchema).default([]),
    efforts: idList.default([]),
    modelEfforts: idListMap.default({}),
    modes: z.array(ConversationModeSchema).default([]),
    approvalPolicies: z.array(CapabilityOptionSchema).default([]),
    sandboxModes: z.array(CapabilityOptionSchema).default([]),
    supportsResume: flag.default(false),
    supportsDirectInput: flag.default(true),
    liveInputMode: LiveInputModeSchema.default('terminal'),
    presentationMode: PresentationModeSchema.default('terminal'),
    settingDefs: z.array(AgentSettingDefSchema).default([]),

    /** Whether the agent can run one-shot tasks, such as writing a title or a commit message. */
    supportsOneShot: flag.optional(),
    utilityRank: count.optional(),
    supportsReadOnlyOneShotWorkspace: flag.optional(),
    supportsTextOnlyOneShot: flag.optional(),
    requiresWorkspaceLocalAttachments: flag.optional(),
    readsPdfAttachmentsFromHost: flag.optional(),
    readsImageAttachmentsFromHost: flag.optional(),
    liveVoice: z.object({ transport: z.literal('webrtc'), dataChannel: nonEmpty }).optional(),
    mcpScope: McpScopeSchema.optional(),
    /** The built-in MCP servers that the agent's host has. Absent means all of them. */
    builtInMcpServers: z.array(nonEmpty).optional(),
    agentSettingsDefaults: z.record(text, z.union([flag, text])).optional(),
    mcpConfigSource: z.enum(['thread', 'agentSettings']).optional(),
    crossagentMcpRouting: z.enum(['thread-token', 'provider-session']).optional(),
    reportsSkillCatalog: flag.optional(),
    threadTitleCommands: z.array(ThreadTitleCommandSchema).optional(),
    presentationCapabilities: z
      .object({
        terminal: PresentationCapabilitiesSchema.optional(),
        gui: PresentationCapabilitiesSchema.optional(),
      })
      .optional(),
  }),
)
export type ProviderCapabilities = z.infer<typeof ProviderCapabilitiesSchema>

/**
 * An agent gets no MCP servers in a mode (terminal or graphical view) for which it declares nothing, because
 * they are untested there.
 */
export function resolveMcpScopeForMode(scope: McpScope | undefined, mode: PresentationMode): McpReach {
  return scope?.[mode] ?? 'none'
}

/** Whether an agent can delegate tasks to other agents. The leader of a crew needs this. */
export function allowsCrossagentMcp(
  capabilities: Pick<ProviderCapabilities, 'mcpConfigSource' | 'crossagentMcpRouting' | 'mcpScope'>,
  mode: PresentationMode,
): boolean {
  return capabilities.mcpConfigSource === 'agentSettings'
    ? mode === 'gui' && capabilities.crossagentMcpRouting === 'provider-session'
    : resolveMcpScopeForMode(capabilities.mcpScope, mode) !== 'none'
}

const FOR_QUESTIONS = /^ask$/i

/**
 * Names of the policies under which agents ask before they change anything, the most reliable ones first.
 * `ask` is last: if an agent also has `agent` or `code`, then `ask` is its mode for questions, in which it
 * never changes anything.
 */
const ASKS_FIRST = [/^(default|approve|read-?only)$|#agent$/i, /^(agent|code)$/i, FOR_QUESTIONS]

/**
 * Names of the policies under which agents edit files without asking, but ask before they run commands or
 * leave the project.
 */
const ASKS_FOR_MORE = /^((accept|auto)[-_]?edits?|workspace-write)$/i

/**
 * Whether the agent is known to ask under this policy before it does more than edit the project's files. All
 * other policies count as full access, because every agent has its own names for that.
 */
export const isSupervised = (policy: string): boolean =>
  [...ASKS_FIRST, ASKS_FOR_MORE].some((name) => name.test(policy))

type Policies = Pick<ProviderCapabilities, 'approvalPolicies'>

/** The policy under which the agent asks before it changes anything, if one is known. */
export const askingPolicy = ({ approvalPolicies }: Policies): string | undefined =>
  ASKS_FIRST.flatMap((name) => approvalPolicies.filter(({ id }) => name.test(id)))[0]?.id

/** The policy under which the agent asks most. Undefined if it isn't known to ask under any of them. */
export const carefulPolicy = (capabilities: Policies): string | undefined =>
  askingPolicy(capabilities) ?? capabilities.approvalPolicies.find(({ id }) => isSupervised(id))?.id

/**
 * Returns the policy of a scheduled run: the one that the user has selected, or else the agent's default if the
 * agent is known to ask under it. An agent that isn't known to ask under any policy keeps its default. The
 * schedule's editor uses this, too, so that the user sees what a run will be allowed to do.
 */
export function scheduledPolicy(
  capabilities: Pick<ProviderCapabilities, 'approvalPolicies' | 'defaultApprovalPolicy'>,
  selected: string | undefined,
): string | undefined {
  const { approvalPolicies, defaultApprovalPolicy: usual } = capabilities
  if (approvalPolicies.length === 0 || approvalPolicies.some(({ id }) => id === selected)) return selected
  return usual && isSupervised(usual) ? usual : (carefulPolicy(capabilities) ?? usual)
}

/**
 * Returns the policy for an agent that must not change anything. Prefers a mode that only answers questions,
 * because that is safer than a policy under which the agent asks before each change.
 */
export const readingPolicy = (capabilities: Policies): string | undefined =>
  capabilities.approvalPolicies.find(({ id }) => FOR_QUESTIONS.test(id))?.id ?? carefulPolicy(capabilities)
