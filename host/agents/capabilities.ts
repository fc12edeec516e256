import type {
  AvailableCommand,
  AvailableCommandsUpdate,
  InitializeResponse,
} from '@agentclientprotocol/sdk/unstable'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import {
  OWN_MODEL,
  ProviderCapabilitiesSchema,
  type CapabilityOption,
  type ProviderCapabilities,
  type SlashCommandEntry,
} from '../../renderer/contracts/records/agents/capabilities.ts'
import { findEngine } from '../chromium/findEngine.ts'
import { findAdb } from '../devices/adb.ts'
import { agentSearchPath } from './agentSearchPath.ts'
import { findModelFamilies } from './modelVariants.ts'
import { isPlanMode, type OptionRole, type SessionChoice } from './sessionOptions.ts'

/**
 * Names of the policies that certainly grant full access. There are others, so use `isSupervised` to find out
 * whether an agent asks.
 */
const GRANTS_EVERYTHING = /bypass|yolo|full.?access|dangerous|^never$/i

/** Describes what an agent can do, in the form that clients read. */
export function describeCapabilities(
  { agentCapabilities }: Pick<InitializeResponse, 'agentCapabilities'>,
  choices: readonly SessionChoice[],
  commands: readonly AvailableCommand[] = [],
): ProviderCapabilities {
  const choice = (role: OptionRole) => choices.find((candidate) => candidate.role === role)
  const options = (role: OptionRole): CapabilityOption[] =>
    (choice(role)?.values ?? []).map(({ value, name, description }) => ({
      id: value,
      label: name || value,
      ...(description && { description }),
    }))
  const models = options('model')
  const modes = options('mode')
  const policies = modes.filter(({ id }) => !isPlanMode(id))
  const currentMode = choice('mode')?.current
  const unrestricted = policies.find(({ id }) => GRANTS_EVERYTHING.test(id))
  const { groups, efforts: modelEfforts, values: listed = [] } = choice('model') ?? {}
  const modelFamilies = choice('effort') ? [] : findModelFamilies(listed)
  const forAll = (role: OptionRole) => (choice(role) ? models.map(({ id }) => id) : undefined)
  return ProviderCapabilitiesSchema.parse({
    models: models.length ? models : [OWN_MODEL],
    modelEfforts,
    ...(modelFamilies.length > 0 && { modelFamilies }),
    ...(groups && {
      subProviders: groups.map(({ id, name }) => ({ id, label: name })),
      modelSubProvider: Object.fromEntries(
        listed.flatMap(({ value, group }) => (group ? [[value, group] as const] : [])),
      ),
    }),
    efforts: options('effort').map(({ id }) => id),
    defaultEffort: choice('effort')?.current,
    fastModels: forAll('fast'),
    thinkingModels: forAll('thinking'),
    workflowModels: forAll('workflows'),
    workflowLabel: choice('workflows')?.name,
    modes: [...modes, ...options('planning')].some(({ id }) => isPlanMode(id))
      ? ['agent', 'plan']
      : ['agent'],
    approvalPolicies: policies,
    defaultApprovalPolicy: policies.some(({ id }) => id === currentMode) ? currentMode : undefined,
    ...(unrestricted && { bypassPermissions: { approvalPolicy: unrestricted.id } }),
    supportsResume: Boolean(agentCapabilities?.loadSession || agentCapabilities?.sessionCapabilities?.resume),
    presentationMode: 'gui',
    presentationModes: ['gui'],
    liveInputMode: 'server',
    mcpScope: { gui: 'launch' },
    builtInMcpServers: [
      ...(findEngine() ? ['browser'] : []),
      'crossagents',
      ...(findAdb(agentSearchPath()) ? ['app-controls'] : []),
    ],
    slashCommands: describeCommands(commands),
  } satisfies Partial<ProviderCapabilities>)
}

/**
 * Updates what the host knows about an agent with what a session reports. The reported efforts and speeds
 * only apply to the session's model.
 *
 * What the user chose for one conversation doesn't become the default: if the agent may do everything in one
 * conversation, it mustn't in the next. Neither do the settings of the project in `folder`, which may also
 * hide models that other projects have.
 */
export function learnCapabilities(
  known: ProviderCapabilities,
  told: ProviderCapabilities,
  { isAsOffered, choices }: { isAsOffered: boolean; choices: readonly SessionChoice[] },
  folder?: string,
): ProviderCapabilities {
  const model = choices.find(({ role }) => role === 'model')?.current
  const isFirst = known.models.length < 2 && known.approvalPolicies.length === 0
  const isUsual = isAsOffered && (!folder || isFirst)
  const hidden = folder && !isFirst ? known : undefined
  const { efforts, defaultEffort, defaultApprovalPolicy } = isUsual ? told : known
  const learn = (list: 'fastModels' | 'thinkingModels' | 'workflowModels') => {
    const ids = new Set(known[list] ?? told[list])
    if (model !== undefined && told[list]) ids.add(model)
    else if (model !== undefined) ids.delete(model)
    return [...ids]
  }
  const modelEfforts = { ...known.modelEfforts, ...told.modelEfforts }
  return {
    ...told,
    models: usualFirst(
      withOthers(told.models, hidden?.models, ({ id }) => id),
      isUsual ? model : known.models[0]?.id,
    ),
    ...(hidden && {
      modelFamilies: withOthers(told.modelFamilies, hidden.modelFamilies, (family) => family.model),
      subProviders: withOthers(told.subProviders, hidden.subProviders, ({ id }) => id),
      modelSubProvider: { ...hidden.modelSubProvider, ...told.modelSubProvider },
    }),
    efforts,
    defaultEffort,
    defaultApprovalPolicy,
    modelEfforts: model === undefined ? modelEfforts : { ...modelEfforts, [model]: told.efforts },
    fastModels: learn('fastModels'),
    thinkingModels: learn('thinkingModels'),
    workflowModels: learn('workflowModels'),
    workflowLabel: told.workflowLabel ?? known.workflowLabel,
    slashCommands: learnCommands(known.slashCommands, told.slashCommands, folder),
  }
}

function withOthers<T>(list: T[] = [], others: T[] = [], keyOf: (entry: T) => string): T[] {
  const known = new Set(list.map(keyOf))
  return [...list, ...others.filter((entry) => !known.has(keyOf(entry)))]
}

/**
 * Merges the commands that an agent reports. Without `folder`, they come from a probe, and work in every
 * project. If a session in a project's `folder` reports additional commands, these only work in that project.
 */
export function learnCommands(
  known: SlashCommandEntry[] = [],
  told: SlashCommandEntry[] = [],
  folder?: string,
): SlashCommandEntry[] {
  if (told.length === 0) return known
  const everywhere = new Set((folder ? known : told).flatMap(({ id, folder: its }) => (its ? [] : id)))
  const isOfFolder = ({ id }: SlashCommandEntry) => everywhere.size > 0 && !everywhere.has(id)
  const ofOthers = known.filter(({ id, folder: its }) => its && its !== folder && !everywhere.has(id))
  return [...told.map((each) => (folder && isOfFolder(each) ? { ...each, folder } : each)), ...ofOthers]
}

/** Moves the usual model to the front, since clients take the first one by default. */
function usualFirst(models: readonly CapabilityOption[], usual: string | undefined): CapabilityOption[] {
  return models.toSorted((a, b) => Number(b.id === usual) - Number(a.id === usual))
}

export function describeCommands(commands: readonly AvailableCommand[]): SlashCommandEntry[] {
  return commands.map(({ name, description, input, _meta }) => ({
    id: name,
    label: name,
    description,
    ...(input && 'hint' in input && input.hint && { argumentHint: input.hint }),
    ...describeSkill(name, _meta?.skill),
  }))
}

/** A skill is a command that begins with a dollar sign, or one that `withSkillMarks` marked. */
function describeSkill(name: string, mark: unknown): Partial<SlashCommandEntry> {
  if (/^\$./.test(name)) return { section: 'skills', skillName: name.slice(1), skillInvocation: name }
  if (!mark) return {}
  const path = valueAtPath(mark, ['filePath'])
  return {
    section: 'skills',
    skillName: name,
    skillInvocation: `/${name}`,
    skillScope: valueAtPath(mark, ['level']) === 'project' ? 'project' : 'global',
    ...(typeof path === 'string' && path !== '' && { skillPath: path }),
  }
}

/** Marks the skills among an agent's commands. Some agents list the names of their skills only in `_meta`. */
export function withSkillMarks({ availableCommands, _meta }: AvailableCommandsUpdate): AvailableCommand[] {
  const listed = (list: unknown): unknown[] => (Array.isArray(list) ? list : [])
  return availableCommands.map((command) => {
    if (!listed(_meta?.availableSkills).includes(command.name)) return command
    const details = listed(_meta?.availableSkillDetails).find(
      (entry) => valueAtPath(entry, ['name']) === command.name,
    )
    const skill = { filePath: valueAtPath(details, ['filePath']), level: valueAtPath(details, ['level']) }
    return { ...command, _meta: { skill } }
  })
}
