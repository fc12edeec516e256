import type { Thread } from '../threads/thread.ts'
import type { AgentStatus } from './agentStatus.ts'
import { OWN_MODEL } from './capabilities.ts'
import { PRACTICE_AGENT_KIND } from './practiceAgentKind.ts'

/** An agent that has read a text, with the model that it used. */
export type Reader = { agentKind: string; model?: string | undefined }

export const readerOf = ({ agentKind, config }: Pick<Thread, 'agentKind' | 'config'>): Reader => ({
  agentKind,
  model: config.model,
})

/**
 * Returns the agents that the setting `auto` may choose for a text that these readers have already seen. If
 * only models on the user's own machine have seen it, it must not reach a company. An agent that hasn't read
 * it must not send it to a free service, which the user may never have chosen. An agent that offers nothing
 * else, as OpenCode does without an account, may only read it if the user has no other agent.
 */
export function agentsAllowedToRead(
  statuses: readonly AgentStatus[],
  all: readonly Reader[],
  disabledAgents: readonly string[] = [],
): readonly AgentStatus[] {
  // Ignore the practice agent, which is built in for trying out the app. It sends nothing to a company, so
  // its reading doesn't mean that a company has the text.
  const readers = all.filter(({ agentKind }) => agentKind !== PRACTICE_AGENT_KIND)
  const unused = [PRACTICE_AGENT_KIND, ...disabledAgents]
  const inUse = statuses.filter(
    ({ kind, installed, authState }) => installed && authState !== 'missing' && !unused.includes(kind),
  )
  const allowed = statuses.flatMap((status) => {
    const models = readers.flatMap(({ agentKind, model = '' }) => (agentKind === status.kind ? model : []))
    if (models.length > 0) return withProvidersOf(models, status)
    return withoutFreeService(status) ?? (inUse.every(({ kind }) => kind === status.kind) ? status : [])
  })
  const known = allowed.filter(({ kind }) => readers.some(({ agentKind }) => agentKind === kind))
  const isTheirsAlone = (status: AgentStatus) => status.hasLocalModel || !statuses.includes(status)
  // This is also true if all readers have been removed: their models may have been local.
  return readers.length > 0 && known.every(isTheirsAlone) ? known : allowed
}

/** Whether the agent has models of several providers, as OpenCode does. Its own choice may be any of them. */
export const hasSeveralProviders = ({ capabilities }: AgentStatus): boolean =>
  capabilities.models.some(({ id }) => providerOf(id))

/** Removes the models of a free service. Returns undefined if the agent offers no others. */
function withoutFreeService(status: AgentStatus): AgentStatus | undefined {
  const { capabilities } = status
  const models = capabilities.models.filter(({ id }) => !isOfFreeService(id, status))
  if (models.length === capabilities.models.length) return status
  return models.length > 0 ? { ...status, capabilities: { ...capabilities, models } } : undefined
}

/**
 * Whether the model runs on the agent's own service, and the user isn't known to have an account there. The
 * agent only offers models of other providers if the user has set them up.
 */
function isOfFreeService(model: string, { kind, providerMetadata }: AgentStatus): boolean {
  const own = ownServiceOf(kind)
  return providerOf(model) === own && !providerMetadata?.connectedProviders?.some(({ id }) => id === own)
}

/** Returns the provider's name that an agent such as OpenCode gives to the models of its own service. */
const ownServiceOf = (kind: string) => kind.replace(/^acp-generic:/, '').split(':')[0]

/**
 * Restricts an agent's models to the providers that have already read the text. Some agents, such as
 * OpenCode, have models of many providers, named "provider/model", and any provider may be a server on the
 * user's own machine. Models that name no provider run on the agent's own service, which counts as a company.
 */
function withProvidersOf(read: readonly string[], status: AgentStatus): AgentStatus {
  const { kind, capabilities } = status
  // This agent can't do short tasks such as writing a title, so another agent would get the text. If a
  // model that has read it may run on the user's own machine, mark this agent as local. The text then stays
  // with the agents that have read it, and can't reach a company.
  if (!capabilities.supportsOneShot)
    return read.some((model) => mayBeLocal(model, status)) ? { ...status, hasLocalModel: true } : status
  const isUnknown = read.some((model) => isUnnamed(model) && mayBeLocal(model, status))
  const providers = read.map(providerOf)
  if (!isUnknown && providers.some((name) => !name || name === ownServiceOf(kind))) return status
  const models = capabilities.models.filter(({ id }) => providerOf(id) && providers.includes(providerOf(id)))
  // This lets the agent choose its model itself, so that it uses the same one again.
  if (isUnknown) models.push(OWN_MODEL)
  if (models.length === 0) return status
  // Models that have read the text come first: the first one is used if none suits the task better.
  models.sort((a, b) => Number(read.includes(b.id)) - Number(read.includes(a.id)))
  return { ...status, capabilities: { ...capabilities, models } }
}

/** Whether a model that this agent has used may run on the user's own machine. */
function mayBeLocal(model: string, { capabilities, requiredRegistryAgentId }: AgentStatus): boolean {
  if (!isUnnamed(model)) return !isOfCompany(model)
  // Claude and Codex are known before their adapter is installed: their profiles say whether a model is local.
  if (requiredRegistryAgentId) return false
  // The agent has chosen the model itself. Before it is set up, or if it never names its models, it could be
  // any.
  const offered = capabilities.models.filter(({ id }) => !isUnnamed(id))
  return offered.length === 0 || !offered.every(({ id }) => isOfCompany(id))
}

/** Whether the thread doesn't say which model its agent has used. */
const isUnnamed = (model: string): boolean => !model || model === OWN_MODEL.id

const isOfCompany = (model: string): boolean => !providerOf(model) || COMPANIES.has(providerOf(model))

/**
 * Names of model providers that are companies. Any other provider may be a server on the user's own machine.
 */
const COMPANIES: ReadonlySet<string> = new Set([
  'amazon-bedrock',
  'anthropic',
  'azure-openai-responses',
  'cerebras',
  'cloudflare-ai-gateway',
  'cloudflare-workers-ai',
  'deepseek',
  'fireworks',
  'github-copilot',
  'google',
  'google-antigravity',
  'google-gemini-cli',
  'google-vertex',
  'groq',
  'huggingface',
  'kilo',
  'kimi-code',
  'kimi-coding',
  'minimax',
  'minimax-cn',
  'mistral',
  'moonshotai',
  'moonshotai-cn',
  'nvidia',
  'openai',
  'openai-codex',
  'opencode',
  'opencode-go',
  'openrouter',
  'together',
  'vercel-ai-gateway',
  'xai',
  'xiaomi',
  'zai',
])

const providerOf = (model: string): string => model.slice(0, Math.max(0, model.indexOf('/')))
