import type { Thread } from '../threads/thread.ts'
import type { AgentStatus } from './agentStatus.ts'
import { PRACTICE_AGENT_KIND } from './practiceAgentKind.ts'

/** A thread, or whatever else shows a text to an agent. */
export type Reader = { agentKind: string; model?: string | undefined }

export const readerOf = ({ agentKind, config }: Pick<Thread, 'agentKind' | 'config'>): Reader => ({
  agentKind,
  model: config.model,
})

/**
 * Whom `auto` may show what these have read. What was meant for a model of the user's own alone must not end up with a
 * company.
 */
export function agentsAllowedToRead(
  statuses: readonly AgentStatus[],
  all: readonly Reader[],
): readonly AgentStatus[] {
  // What was practised in a folder has told no company of it.
  const readers = all.filter(({ agentKind }) => agentKind !== PRACTICE_AGENT_KIND)
  const allowed = statuses.map((status) => {
    const models = readers.flatMap(({ agentKind, model = '' }) => (agentKind === status.kind ? model : []))
    return withProvidersOf(models, status)
  })
  const known = allowed.filter(({ kind }) => readers.some(({ agentKind }) => agentKind === kind))
  const isTheirsAlone = (status: AgentStatus) => status.hasLocalModel || !statuses.includes(status)
  return known.length > 0 && known.every(isTheirsAlone) ? known : allowed
}

/**
 * Some agents, such as OpenCode, have models of many providers, called "provider/model", and any of them may be the user's
 * own machine. The agent's own service is like those of others.
 */
function withProvidersOf(read: readonly string[], status: AgentStatus): AgentStatus {
  const { kind, capabilities } = status
  const providers = read.map(providerOf)
  // One that can't do any task leaves it to others, unless a provider may be the user's own machine.
  if (!capabilities.supportsOneShot)
    return providers.every((name) => !name || COMPANIES.has(name))
      ? status
      : { ...status, hasLocalModel: true }
  if (providers.length === 0 || providers.some((name) => !name || name === kind.split(':')[0])) return status
  const models = capabilities.models.filter(({ id }) => providers.includes(providerOf(id)))
  if (models.length === 0) return status
  // Where nothing suits the task better, the first does it.
  models.sort((a, b) => Number(read.includes(b.id)) - Number(read.includes(a.id)))
  return { ...status, capabilities: { ...capabilities, models } }
}

/** As the agents call them. */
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
