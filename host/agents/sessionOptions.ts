import type {
  SessionConfigOption as AcpOption,
  SessionConfigSelectOption,
  SessionModeState,
} from '@agentclientprotocol/sdk/unstable'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import { carefulPolicy } from '../../renderer/contracts/records/agents/capabilities.ts'
import type { SessionConfigOption } from '../../renderer/contracts/records/threads/thread.ts'
import type { ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { effortsInBrackets } from './modelVariants.ts'

/** What a session's setting changes, named as in the thread's config. */
export type OptionRole = 'model' | 'effort' | 'fast' | 'thinking' | 'workflows' | 'mode' | 'planning'

/**
 * Whether the id of a setting's value stands for planning. Most agents offer planning as one of their modes,
 * some as a separate setting. Ids may be URLs.
 */
export const isPlanMode = (id: string) => id === 'plan' || id.endsWith('#plan')

/** One setting that an agent's session offers, such as its model. */
export type SessionChoice = {
  role: OptionRole
  /** How the setting is changed: as a general option, or through the older calls for modes and models. */
  via: 'option' | 'mode' | 'model'
  id: string
  /** What the agent calls the setting. */
  name?: string
  current: string
  values: { value: string; name: string; description?: string; group?: string }[]
  /** The makers of the models, if the agent offers models of several. */
  groups?: { id: string; name: string }[]
  /** The efforts of each model, if the agent lists them in advance. */
  efforts?: Record<string, string[]>
}

/**
 * The parts of an agent's answer that contain the session's settings. Older agents send `models`, which the
 * protocol no longer has.
 */
export type SessionAnswer = {
  configOptions?: AcpOption[] | null
  modes?: SessionModeState | null
  models?: {
    currentModelId: string
    availableModels: { modelId: string; name: string; description?: string | null; _meta?: unknown }[]
  } | null
}

/**
 * Returns the settings that a session offers, such as its models. Skips invalid ones, because the agent can
 * work without them.
 */
export function readSessionChoices(answer: SessionAnswer): SessionChoice[] {
  const choices = listOf(answer.configOptions).flatMap(readOption)
  const has = (role: OptionRole) => choices.some((choice) => choice.role === role)
  const modes = listOf(answer.modes?.availableModes)
  // Pi repeats its efforts as modes, for clients that only support modes. Ignore such modes.
  const efforts = choices.find(({ role }) => role === 'effort')?.values.map(({ value }) => value)
  if (answer.modes && !has('mode') && !modes.every(({ id }) => efforts?.includes(id))) {
    choices.push({
      role: 'mode',
      via: 'mode',
      id: 'mode',
      current: answer.modes.currentModeId,
      values: modes.map(({ id, name, description }) => described(id, name, description)),
    })
  }
  if (answer.models && !has('model')) {
    choices.push({
      role: 'model',
      via: 'model',
      id: 'model',
      current: answer.models.currentModelId,
      values: listOf(answer.models.availableModels).map(({ modelId, name, description }) =>
        described(modelId, name, description),
      ),
    })
  }
  const modelEfforts = effortsInBrackets(
    listOf(answer.models?.availableModels).filter(({ modelId }) => typeof modelId === 'string'),
  )
  return choices.map((choice) =>
    choice.role === 'model'
      ? { ...withGroups(choice), ...(choice.via === 'option' && { efforts: modelEfforts }) }
      : choice,
  )
}

/** Groups models by their maker, for agents that put it before the name: "acme/large" is "Acme/Large". */
function withGroups(choice: SessionChoice): SessionChoice {
  const isNamed = choice.values.every(({ value, name }) => value.includes('/') && name.includes('/'))
  if (choice.groups || !isNamed || choice.values.length === 0) return choice
  const groups = new Map<string, string>()
  const values = choice.values.map((each) => {
    const group = each.value.slice(0, each.value.indexOf('/'))
    const end = each.name.indexOf('/')
    groups.set(group, each.name.slice(0, end) || group)
    return { ...each, name: each.name.slice(end + 1) || each.name, group }
  })
  return { ...choice, values, groups: [...groups].map(([id, name]) => ({ id, name })) }
}

/** Returns the size of the chosen model's context, or 0 if the agent doesn't report it. */
export function contextLimit(models: SessionAnswer['models'], choices: readonly SessionChoice[]): number {
  const chosen = choices.find(({ role }) => role === 'model')?.current
  const model = listOf(models?.availableModels).find(({ modelId }) => modelId === chosen)
  const limit = valueAtPath(model?._meta, ['contextLimit'])
  return typeof limit === 'number' ? limit : 0
}

function listOf<T extends object>(value: readonly T[] | null | undefined): T[] {
  return Array.isArray(value) ? (value as T[]).filter((entry) => isRecord(entry)) : []
}

function readOption(option: AcpOption): SessionChoice[] {
  const role = roleOf(option)
  if (!role) return []
  if (option.type === 'boolean') {
    const values = [described('true', 'On'), described('false', 'Off')]
    const current = String(option.currentValue)
    return [{ role, via: 'option', id: option.id, name: option.name, current, values }]
  }
  const listed = listOf<(typeof option.options)[number]>(option.options)
  const groups = listed.flatMap((entry) =>
    'options' in entry ? { id: entry.group, name: entry.name || entry.group } : [],
  )
  const values = listed.flatMap((entry) =>
    'options' in entry
      ? listOf(entry.options).map((each) => ({ ...describedValue(each), group: entry.group }))
      : describedValue(entry),
  )
  if (isSwitch(role) && !values.some(({ value }) => value === 'on')) return []
  return [
    {
      role,
      via: 'option',
      id: option.id,
      name: option.name,
      current: option.currentValue,
      values,
      ...(groups.length > 0 && { groups }),
    },
  ]
}

const describedValue = ({ value, name, description }: SessionConfigSelectOption) =>
  described(value, name, description)

function roleOf({ category, id }: AcpOption): OptionRole | undefined {
  if (category === 'model' || category === 'mode') return category
  if (category === 'collaboration_mode') return 'planning'
  if (category === 'thought_level') return 'effort'
  if (category === 'speed') return 'fast'
  if (category !== 'model_config') return undefined
  if (id === 'ultracode') return 'workflows'
  return id === 'fast' || id === 'thinking' ? id : undefined
}

/** Whether the setting is either on or off. Some agents offer it as a list of these two values. */
const isSwitch = (role: OptionRole) => role === 'fast' || role === 'thinking' || role === 'workflows'
const isOn = (value: string) => value === 'true' || value === 'on'

function described(value: string, name: string, description?: string | null) {
  return { value, name, ...(description && { description }) }
}

/**
 * Returns the changes that bring the session to the thread's config. The model is first, because the other
 * settings depend on it. Values that the session doesn't offer are skipped.
 */
export function wantedChanges(
  choices: readonly SessionChoice[],
  config: ThreadConfig,
): { choice: SessionChoice; value: string }[] {
  const modelFirst = choices.toSorted((a, b) => Number(b.role === 'model') - Number(a.role === 'model'))
  return modelFirst.flatMap((choice) => {
    const value = wantedValue(choice, config)
    const isNews = value !== undefined && value !== choice.current
    return isNews && choice.values.some((known) => known.value === value) ? [{ choice, value }] : []
  })
}

function wantedValue({ role, current, values }: SessionChoice, config: ThreadConfig): string | undefined {
  const ids = values.map(({ value }) => value)
  const others = values.filter(({ value }) => !isPlanMode(value))
  const notPlanning =
    carefulPolicy({ approvalPolicies: others.map(({ value: id }) => ({ id, label: id })) }) ??
    others[0]?.value
  switch (role) {
    case 'model':
      return config.model
    case 'effort':
      return config.effort
    case 'fast':
    case 'thinking':
    case 'workflows':
      return config[role] === undefined ? undefined : ids.find((id) => isOn(id) === config[role])
    case 'mode':
      if (config.mode === 'plan') return ids.find(isPlanMode) ?? config.approvalPolicy
      // When planning is over, the config may not say which mode comes next. Then use the most careful one.
      return config.approvalPolicy ?? (isPlanMode(current) ? notPlanning : undefined)
    case 'planning':
      if (config.mode === 'plan') return ids.find(isPlanMode)
      return isPlanMode(current) ? notPlanning : undefined
    default:
      return role satisfies never
  }
}

/** Returns the thread's config with the session's current model, mode and so on. */
export function configWithChoices(config: ThreadConfig, choices: readonly SessionChoice[]): ThreadConfig {
  const now: ThreadConfig = { ...config }
  for (const { role, current } of choices) {
    if (role === 'model') now.model = current
    else if (role === 'effort') now.effort = current
    else if (role === 'fast' || role === 'thinking' || role === 'workflows') now[role] = isOn(current)
    else if (role === 'mode' && !isPlanMode(current)) now.approvalPolicy = current
  }
  const modes = choices.filter(isAboutMode)
  if (modes.some(({ current }) => isPlanMode(current))) now.mode = 'plan'
  else if (modes.length > 0 && now.mode === 'plan') now.mode = 'agent'
  return now
}

export const isAboutMode = ({ role }: SessionChoice) => role === 'mode' || role === 'planning'

/** Returns the session's settings in the form that the composer's pickers need. */
export function toThreadOptions(choices: readonly SessionChoice[]): SessionConfigOption[] {
  return choices
    .filter((choice) => !isAboutMode(choice))
    .map(({ role, current, values, groups }) => ({
      type: 'select',
      role,
      currentValue: current,
      values: values.map(({ value, name, group }) => ({ value, name, ...(group && { group }) })),
      ...(groups && { groups }),
    }))
}
