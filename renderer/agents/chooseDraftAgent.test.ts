import { expect, it } from 'vitest'
import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'
import { PRACTICE_AGENT_KIND } from '../contracts/records/agents/practiceAgentKind.ts'
import { chooseDraftAgent } from './chooseDraftAgent.ts'

const model = { id: 'one', label: 'One' }
const agent = (kind: string, more: Partial<AgentStatus> = {}, models = [model]) =>
  ({ kind, authState: 'unknown', capabilities: { models }, ...more }) as AgentStatus

const withoutAdapter = agent('claude', { requiredRegistryAgentId: 'claude-acp' }, [])
const signedOut = agent('claude', { authState: 'missing' })
const copilot = agent('copilot')
const neverSetUp = agent('opencode', { providerMetadata: { connectedProviders: [] } })
const setUp = agent('opencode', { providerMetadata: { connectedProviders: [{ label: 'Own' }] } })
const practice = agent(PRACTICE_AGENT_KIND)

it.each([
  ['the first, though it lacks its adapter', [withoutAdapter, copilot], undefined, 'claude'],
  ['one with an account before free models', [neverSetUp, withoutAdapter], undefined, 'claude'],
  ['an earlier one with an account', [setUp, withoutAdapter], undefined, 'opencode'],
  ['free models before a missing sign-in', [signedOut, neverSetUp], undefined, 'opencode'],
  ['the last used one, whatever it lacks', [copilot, signedOut], 'claude', 'claude'],
  ['no practice agent beside a real one', [practice, signedOut], PRACTICE_AGENT_KIND, 'claude'],
])('chooses %s', (_name, agents, last, kind) => {
  expect(chooseDraftAgent(agents, last)?.kind).toBe(kind)
})
