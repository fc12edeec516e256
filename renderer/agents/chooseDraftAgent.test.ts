/*
 * Checks which agent a new draft gets, using a table of agent lists. The agents differ only in
 * sign-in state, models, a missing adapter and connected providers, which are the facts that the
 * choice depends on.
 */
import { expect, it } from 'vitest'
import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'
import { PRACTICE_AGENT_KIND } from '../contracts/records/agents/practiceAgentKind.ts'
import { chooseDraftAgent } from './chooseDraftAgent.ts'

const model = { id: 'one', label: 'One' }
const agent = (kind: string, more: Partial<AgentStatus> = {}, models = [model]) =>
  ({ kind, authState: 'unknown', capabilities: { models }, ...more }) as AgentStatus

/**
 * Has no models, yet counts as set up because the adapter it requires can still be installed.
 */
const withoutAdapter = agent('claude', { requiredRegistryAgentId: 'claude-acp' }, [])
const signedOut = agent('claude', { authState: 'missing' })
const copilot = agent('copilot')
/**
 * An empty provider list marks an agent that works without an account. One entry, as in the next
 * agent, removes that mark.
 */
const neverSetUp = agent('opencode', { providerMetadata: { connectedProviders: [] } })
const setUp = agent('opencode', { providerMetadata: { connectedProviders: [{ label: 'Own' }] } })
const practice = agent(PRACTICE_AGENT_KIND)

// The columns are the test name, the agents in order, the kind used last and the expected kind. In
// the last row the practice agent loses although it was used last.
it.each([
  ['the first agent, even if its adapter is missing', [withoutAdapter, copilot], undefined, 'claude'],
  [
    'an agent with an account rather than one with free models',
    [neverSetUp, withoutAdapter],
    undefined,
    'claude',
  ],
  ['the first agent with an account', [setUp, withoutAdapter], undefined, 'opencode'],
  [
    'an agent with free models rather than one without a sign-in',
    [signedOut, neverSetUp],
    undefined,
    'opencode',
  ],
  ['the agent that was used last, even if it is signed out', [copilot, signedOut], 'claude', 'claude'],
  ['a real agent rather than the practice agent', [practice, signedOut], PRACTICE_AGENT_KIND, 'claude'],
])('chooses %s', (_name, agents, last, kind) => {
  expect(chooseDraftAgent(agents, last)?.kind).toBe(kind)
})
