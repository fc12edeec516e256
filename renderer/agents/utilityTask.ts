import {
  agentsAllowedToRead,
  modelOfUser,
  type Reader,
} from '../contracts/records/agents/agentsAllowedToRead.ts'
import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'
import { findSmallModel, isOfCompany, ofSameMaker } from '../contracts/records/agents/modelNames.ts'
import type { ModelSelection } from '../contracts/records/threads/threadConfig.ts'
import { useSharedSettingsStore } from '../contracts/settings/sharedSettingsStore.ts'
import { t } from '../frame/text/t.ts'
import { lookupByProviderKind } from './lookupByProviderKind.ts'
import { getProviderUtilityOrder } from './providerManifest.ts'

/*
 * A utility task is a small job outside of threads, such as writing a title. These functions find an
 * available agent, model and effort for the user's choice.
 */

/** An agent's best settings for a small task, such as writing a title. */
export type UtilityTaskDefaults = { model?: string; effort?: string; label?: string; hint?: string }

export type UtilityTaskRegistry = {
  register: (kind: string, defaults: UtilityTaskDefaults) => void
  get: (kind: string) => UtilityTaskDefaults | undefined
  /**
   * Returns a line for the settings that lists the default models for small tasks. Undefined if there are
   * none.
   */
  getHint: () => string | undefined
}

export function createUtilityTaskRegistry(): UtilityTaskRegistry {
  const entries = new Map<string, UtilityTaskDefaults>()
  return {
    register: (kind, defaults) => entries.set(kind, defaults),
    get: (kind) => lookupByProviderKind(entries, kind),
    getHint: () => {
      const hints = [...entries.values()].flatMap(({ label, hint }) =>
        label && hint ? `${label} -> ${hint}` : [],
      )
      return hints.length > 0 ? t('Defaults: {hints}', { hints: hints.sort().join(', ') }) : undefined
    },
  }
}

type DefaultsOf = UtilityTaskRegistry['get']

export type UtilityTaskOptions = {
  /** The agents that have already read the texts of the task. */
  readers?: readonly Reader[]
  disabledAgents?: readonly string[] | undefined
}

/**
 * Returns the agents to try, in this order. `auto` stands for those that may get the task's texts, beginning
 * with the ones that have already read them. For another host, pass that host's `disabledAgents`.
 */
export function listUtilityTaskProviders(
  statuses: readonly AgentStatus[],
  provider: string,
  defaultsOf: DefaultsOf,
  {
    requireOneShot = false,
    readers = [],
    disabledAgents = useSharedSettingsStore.getState().disabledAgents,
  }: UtilityTaskOptions & { requireOneShot?: boolean } = {},
): AgentStatus[] {
  const isFit = ({ installed, authState, capabilities }: AgentStatus) =>
    installed &&
    authState !== 'missing' &&
    capabilities.models.length > 0 &&
    (!requireOneShot || capabilities.supportsOneShot === true)
  if (provider !== 'auto') return statuses.filter((status) => status.kind === provider && isFit(status))
  const offered = agentsAllowedToRead(statuses, readers, disabledAgents).filter(isFit)
  const hasRead = ({ kind }: AgentStatus) => readers.some(({ agentKind }) => agentKind === kind)
  const atTheirBest = offered.filter((status) => {
    const model = defaultsOf(status.kind)?.model
    return !model || offersModel(status, model) || hasRead(status)
  })
  return sortByUtilityOrder(atTheirBest.length > 0 ? atTheirBest : offered)
    .toSorted((a, b) => Number(hasRead(b)) - Number(hasRead(a)))
    .map(withFirstMaker)
}

/** Leaves an agent with several providers only the models of one maker. The others may be of other companies. */
function withFirstMaker(status: AgentStatus): AgentStatus {
  const { capabilities } = status
  const models = ofSameMaker(capabilities.models, capabilities.models[0]!)
  return { ...status, capabilities: { ...capabilities, models } }
}

export function sortByUtilityOrder(statuses: readonly AgentStatus[]): AgentStatus[] {
  return statuses.toSorted((a, b) => getProviderUtilityOrder(a.kind) - getProviderUtilityOrder(b.kind))
}

export type UtilityTaskModel = { model: string; effort: string; availableEfforts: readonly string[] }

/**
 * Returns the requested model and effort if the agent supports them, otherwise the first supported fallback.
 */
export function resolveUtilityTaskModel(
  status: AgentStatus | undefined,
  model: string,
  effort: string,
  defaultsOf: DefaultsOf,
  fallbacks: {
    modelIds?: (status: AgentStatus, defaults?: UtilityTaskDefaults) => readonly (string | undefined)[]
    efforts?: (
      status: AgentStatus,
      defaults: UtilityTaskDefaults | undefined,
      available: readonly string[],
    ) => readonly (string | undefined)[]
  } = {},
): UtilityTaskModel {
  if (!status) return { model: '', effort: '', availableEfforts: [] }
  const { capabilities } = status
  const defaults = defaultsOf(status.kind)
  const wantedModels = [model, ...(fallbacks.modelIds?.(status, defaults) ?? []), defaults?.model]
  const chosen = wantedModels.find((id) => id && offersModel(status, id)) ?? capabilities.models[0]?.id ?? ''
  const availableEfforts = capabilities.modelEfforts?.[chosen] ?? capabilities.efforts ?? []
  const wantedEfforts = fallbacks.efforts?.(status, defaults, availableEfforts) ?? [
    defaults?.effort,
    capabilities.defaultEffort,
    availableEfforts[0],
  ]
  const chosenEffort = [effort, ...wantedEfforts].find((each) => each && availableEfforts.includes(each))
  return { model: chosen, effort: chosenEffort ?? '', availableEfforts }
}

/**
 * Returns a small model of the maker whose model the user has set in the agent. Returns undefined if that model may
 * run on the user's own machine, because the machine may not have another one.
 */
export function findMiniModelId(status: AgentStatus): string | undefined {
  const usual = modelOfUser(status)
  if (!usual || status.hasLocalModel || !isOfCompany(usual.id)) return undefined
  const small = findSmallModel([usual]) ?? findSmallModel(ofSameMaker(status.capabilities.models, usual))
  return small?.id
}

export type UtilityTaskChoice = { model: string; effort: string; fast: boolean }

/**
 * Returns the model and settings to send for a small task. If the stored selection has no model, adds one.
 */
export function completeUtilityTaskSelection(
  stored: ModelSelection | null | undefined,
  choice: UtilityTaskChoice,
  resolve: (choice: UtilityTaskChoice) => UtilityTaskChoice,
): ModelSelection {
  if (!stored) return resolve(choice)
  return stored.model
    ? { ...stored }
    : { ...stored, model: resolve({ model: '', effort: '', fast: false }).model }
}

function offersModel({ capabilities }: AgentStatus, model: string): boolean {
  return capabilities.models.some(({ id }) => id === model)
}
