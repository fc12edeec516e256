import type { CrossagentRouting } from '../../renderer/contracts/procedures/groups/agents.ts'
import {
  agentsAllowedToRead,
  type Reader,
} from '../../renderer/contracts/records/agents/agentsAllowedToRead.ts'
import type { AgentStatus } from '../../renderer/contracts/records/agents/agentStatus.ts'
import type {
  CrossagentSelectionUsage,
  RoutingTarget,
} from '../../renderer/contracts/records/agents/modelPicks.ts'
import type {
  AgentSelection,
  CrewBinding,
  CrewRole,
} from '../../renderer/contracts/records/threads/threadConfig.ts'
import type { SharedSettings } from '../../renderer/contracts/settings/sharedSettings.ts'

/* Chooses the agent for a task. The messages of errors are for the agent that delegates it. */

export type RoutingSettings = Pick<
  SharedSettings,
  | 'disabledAgents'
  | 'hiddenModels'
  | 'crossagentPausedProviders'
  | 'crossagentHiddenModels'
  | 'crossagentRoutingOverrides'
  | 'crossagentSelectionUsage'
>

export type Wish = { role?: string; agent?: string; model?: string; effort?: string; tags?: string[] }

/**
 * The agents and models to try, one after the other. If one has already done a part of the task, the next is
 * only tried with `retriesAnyFailure`.
 */
export type Route = { role?: CrewRole; selections: AgentSelection[]; retriesAnyFailure?: boolean }

/** Returns the agents that can get tasks, each with the models that the user allows for that. */
export function helperAgents(statuses: readonly AgentStatus[], settings: RoutingSettings): AgentStatus[] {
  const off = [...settings.disabledAgents, ...settings.crossagentPausedProviders]
  return statuses.flatMap((status) => {
    const { kind, capabilities } = status
    if (!status.installed || status.requiredRegistryAgentId || status.authState === 'missing') return []
    const hidden = [...(settings.hiddenModels[kind] ?? []), ...(settings.crossagentHiddenModels[kind] ?? [])]
    const models = capabilities.models.filter(({ id }) => !hidden.includes(id))
    return off.includes(kind) || models.length === 0
      ? []
      : { ...status, capabilities: { ...capabilities, models } }
  })
}

const SOURCES = ['manual-override', 'tag-affinity', 'crossagent-usage', 'built-in'] as const

/**
 * Ranks the models of all agents. First are those in the user's preferences, then those that have done tasks
 * with these tags, then those that have done any task. The others are in the order of the agents' lists.
 */
export function rankHelpers(
  helpers: readonly AgentStatus[],
  settings: RoutingSettings,
  tags: readonly string[] = [],
): CrossagentRouting {
  const chosen = settings.crossagentRoutingOverrides.flatMap((override) => select(helpers, override) ?? [])
  const ranked = helpers
    .flatMap(({ kind, label, capabilities }) =>
      capabilities.models.map((model) => {
        const isThis = (one: { agentKind: string; modelId?: string; model?: string }) =>
          one.agentKind === kind && (one.modelId ?? one.model) === model.id
        const learned = settings.crossagentSelectionUsage.filter(isThis)
        const learnedTags = countTags(learned)
        const affinity = learnedTags
          .filter(({ tag }) => tags.includes(tag))
          .reduce((sum, one) => sum + one.count, 0)
        const usageCount = learned.reduce((sum, { count }) => sum + count, 0)
        const source: (typeof SOURCES)[number] = chosen.some(isThis)
          ? 'manual-override'
          : affinity > 0
            ? 'tag-affinity'
            : usageCount > 0
              ? 'crossagent-usage'
              : 'built-in'
        const named = { provider: kind, label, model: { id: model.id, label: model.label } }
        return { ...named, source, learnedTags, usageCount, weight: affinity || usageCount }
      }),
    )
    .toSorted((a, b) => SOURCES.indexOf(a.source) - SOURCES.indexOf(b.source) || b.weight - a.weight)
  return {
    providers: helpers.map(({ kind, label }) => ({ kind, label, execution: 'structured' })),
    ranked: ranked.map(({ weight: _weight, ...entry }, index) => ({ ...entry, rank: index + 1 })),
  }
}

function countTags(learned: readonly CrossagentSelectionUsage[]): { tag: string; count: number }[] {
  const counts = new Map<string, number>()
  for (const { tags = [], count } of learned)
    for (const tag of tags) counts.set(tag, (counts.get(tag) ?? 0) + count)
  return [...counts].map(([tag, count]) => ({ tag, count })).toSorted((a, b) => b.count - a.count)
}

/**
 * Chooses the agents for a task. Its text says what the lead agent has read, so unless that agent or the
 * user's preferences name another one, only agents that may read the same are considered.
 */
export function routeTask(
  wish: Wish,
  crew: CrewBinding | undefined,
  statuses: readonly AgentStatus[],
  settings: RoutingSettings,
  lead: Reader,
): Route {
  if (wish.role !== undefined || crew?.policy === 'crew-only') return routeToRole(wish.role, crew, settings)
  const helpers = helperAgents(statuses, settings)
  const tags = (wish.tags ?? []).map(normalizeTag)
  const override = settings.crossagentRoutingOverrides
    .filter((one) => one.tags.every((tag) => tags.includes(normalizeTag(tag))) && select(helpers, one))
    .toSorted((a, b) => b.tags.length - a.tags.length)[0]
  if (override && !wish.agent && !wish.model) {
    const selections = [override, ...(override.fallbacks ?? [])].flatMap((one) => select(helpers, one) ?? [])
    return { selections, retriesAnyFailure: override.retryMode === 'any-failure' }
  }
  const considered =
    wish.agent || wish.model ? helpers : helperAgents(agentsAllowedToRead(statuses, [lead]), settings)
  const best = rankHelpers(considered, settings, tags).ranked.find(
    ({ provider, model }) => (wish.agent ?? provider) === provider && (wish.model ?? model.id) === model.id,
  )
  if (!best) throw new Error('No such agent or model can take work. See list_agents.')
  return { selections: [{ agentKind: best.provider, model: best.model.id, effort: wish.effort }] }
}

export const normalizeTag = (tag: string) => tag.trim().toLowerCase()

function routeToRole(
  name: string | undefined,
  crew: CrewBinding | undefined,
  settings: RoutingSettings,
): Route {
  if (!crew) throw new Error('This conversation has no crew. Leave out "role".')
  const wanted = name?.replace(/^@/, '').trim().toLowerCase()
  const role =
    crew.roles.find(({ label }) => label.toLowerCase() === wanted) ??
    crew.roles.find(({ id }) => id === wanted)
  if (!role) throw new Error(`Name a role of your crew: ${crew.roles.map(({ label }) => label).join(', ')}.`)
  const off = [...settings.disabledAgents, ...settings.crossagentPausedProviders]
  const selections = [role.selection, ...(role.fallbacks ?? [])].filter(
    ({ agentKind }) => !off.includes(agentKind),
  )
  if (selections.length === 0) throw new Error(`The user has switched off the agent of ${role.label}.`)
  return { role, selections }
}

function select(helpers: readonly AgentStatus[], target: RoutingTarget): AgentSelection | undefined {
  const { agentKind, modelId, effort, fast } = target
  const models = helpers.find(({ kind }) => kind === agentKind)?.capabilities.models
  const model = models?.find(({ id }) => id === (modelId ?? id))
  return model && { agentKind, model: model.id, effort, fast }
}
