import type { Thread } from '../threads/thread.ts'
import type { AgentStatus } from './agentStatus.ts'
import type { CapabilityOption } from './capabilities.ts'
import {
  findSmallModel,
  isFreeModel,
  isNamedModel,
  isOfCompany,
  isOfOwnService,
  providerOf,
} from './modelNames.ts'
import { PRACTICE_AGENT_KIND } from './practiceAgentKind.ts'

/** An agent that has read a text, with the model that it used, if that is known. */
export type Reader = { agentKind: string; model?: string | undefined }

export const readerOf = ({ agentKind, config }: Pick<Thread, 'agentKind' | 'config'>): Reader => ({
  agentKind,
  model: config.model,
})

/**
 * Returns the agents in use that may get a text for a small task, such as writing a title, without being chosen
 * by the user. `all` are the agents that have already read it.
 *
 * An agent that offers models of several providers, as OpenCode does, uses a model that has read the text. If it
 * hasn't read the text, or doesn't say with which model, it uses the one that the user has set there. That model
 * comes first in the agent's list. The others may also get the text.
 *
 * A text that only models on the user's own machine have read stays with them. And an agent that has only a free
 * service, which the user may not know, gets what it has already read, or everything if it's the only agent.
 */
export function agentsAllowedToRead(
  statuses: readonly AgentStatus[],
  all: readonly Reader[],
  disabledAgents: readonly string[] = [],
): readonly AgentStatus[] {
  // Ignore the practice agent, which is built in for trying out the app. It sends nothing to a company, so
  // its reading doesn't mean that a company has the text.
  const readers = all.filter(({ agentKind }) => agentKind !== PRACTICE_AGENT_KIND)
  const isPrivate = readers.length > 0 && readers.every((reader) => mayBeLocal(reader, statuses))
  const unused = [PRACTICE_AGENT_KIND, ...disabledAgents]
  const inUse = statuses.filter(
    ({ kind, installed, authState }) => installed && authState !== 'missing' && !unused.includes(kind),
  )
  return inUse.flatMap((status) => {
    const { kind, capabilities } = status
    const read = readers.filter(({ agentKind }) => agentKind === kind)
    if (isPrivate && read.length === 0) return []
    if (!hasSeveralProviders(status)) return status
    // An agent is listed once for each WSL distribution.
    const mayUseFree = read.length > 0 || inUse.every((other) => other.kind === kind)
    const usual = modelOfUser(status) ?? (mayUseFree ? capabilities.models[0] : undefined)
    if (!usual) return []
    const known = read.flatMap(({ model }) =>
      isNamedModel(model) ? capabilities.models.filter(({ id }) => id === model) : usual,
    )
    const others = isPrivate ? [] : [usual, ...capabilities.models.filter(({ id }) => !isFreeModel(id))]
    const models = [...new Set([...known, ...others])]
    return models.length > 0 ? { ...status, capabilities: { ...capabilities, models } } : []
  })
}

/** Whether the agent has models of several providers, as OpenCode does. It names them "provider/model". */
export const hasSeveralProviders = ({ capabilities }: AgentStatus): boolean =>
  capabilities.models.some(({ id }) => providerOf(id))

/**
 * Returns the model that the user has set in an agent with several providers. It's the first in the agent's list,
 * unless that is a free one: then none is set. Instead, returns a model of a provider that the user has set up
 * there, preferably a local or a small one, because the user hasn't chosen to pay for another.
 */
export function modelOfUser({ capabilities: { models } }: AgentStatus): CapabilityOption | undefined {
  const [first] = models
  if (!first || !isFreeModel(first.id)) return first
  const others = models.filter(({ id }) => !isOfOwnService(id))
  return others.find(({ id }) => !isOfCompany(id)) ?? findSmallModel(others) ?? others[0]
}

/** Whether the model that has read a text may run on the user's own machine. */
function mayBeLocal({ agentKind, model }: Reader, statuses: readonly AgentStatus[]): boolean {
  const status = statuses.find(({ kind }) => kind === agentKind)
  // The model of a removed agent may have been local.
  if (!status || status.hasLocalModel) return true
  if (isNamedModel(model)) return !isOfCompany(model)
  // Claude and Codex are known before their adapter is installed: their profiles say whether a model is local.
  if (status.requiredRegistryAgentId) return false
  // The agent has chosen the model itself. Before it is set up, or if it never names its models, it could be
  // any.
  const offered = status.capabilities.models.filter(({ id }) => isNamedModel(id))
  return offered.length === 0 || !offered.every(({ id }) => isOfCompany(id))
}
