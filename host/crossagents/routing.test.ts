import { expect, it } from 'vitest'
import type { AgentStatus } from '../../renderer/contracts/records/agents/agentStatus.ts'
import { routeTask, type RoutingSettings, type Wish } from './routing.ts'
import { withLearned } from './learnSelections.ts'
import { runRights } from './runRights.ts'

const agent = (kind: string, models: string[], policies: string[] = []) =>
  ({
    kind,
    label: kind,
    installed: true,
    capabilities: {
      models: models.map((id) => ({ id, label: id })),
      approvalPolicies: policies.map((id) => ({ id, label: id })),
      bypassPermissions: { approvalPolicy: policies[0] },
    },
  }) as AgentStatus

const settings: RoutingSettings = {
  disabledAgents: [],
  hiddenModels: {},
  crossagentPausedProviders: ['paused'],
  crossagentHiddenModels: { a: ['hidden'] },
  crossagentRoutingOverrides: [
    { tags: ['review'], agentKind: 'b', updatedAt: 1 },
    { tags: ['review', 'ui'], agentKind: 'b', modelId: 'b2', updatedAt: 1 },
    { tags: ['tests'], agentKind: 'paused', updatedAt: 1 },
  ],
  crossagentSelectionUsage: [],
}
const agents = [agent('paused', ['p']), agent('a', ['hidden', 'a1']), agent('b', ['b1', 'b2'])]
const ofA = { agentKind: 'a', model: 'a1' }

it.each<[string, Wish, string]>([
  ['the model of the routing override that matches most of its tags', { tags: ['UI', 'review'] }, 'b2'],
  ['the requested agent, whatever its tags are', { tags: ['review'], agent: 'a' }, 'a1'],
  ['the highest ranked agent if the routing override names a paused one', { tags: ['tests'] }, 'b1'],
])('gives a task to %s', (_name, wish, model) => {
  expect(routeTask(wish, undefined, agents, settings, ofA).selections[0]?.model).toBe(model)
})

it('prefers a model that was requested earlier for similar tasks', () => {
  const wish = { tags: ['Maps'] }
  const route = (crossagentSelectionUsage: RoutingSettings['crossagentSelectionUsage']) =>
    routeTask(
      wish,
      undefined,
      agents,
      { ...settings, crossagentRoutingOverrides: [], crossagentSelectionUsage },
      ofA,
    )
  const byRank = { agentKind: 'b', model: 'b1' }
  expect(withLearned([], byRank, wish)).toEqual([])
  const learned = withLearned([], { agentKind: 'b', model: 'b2' }, { ...wish, model: 'b2' })
  expect(route([]).selections[0]?.model).toBe('a1')
  expect(route([...learned]).selections[0]?.model).toBe('b2')
})

it.each<[string, Wish, string]>([
  ['names no agent', {}, 'b1'],
  ['names that agent', { agent: 'opencode' }, 'opencode/free'],
  ['has a tag for which the user prefers it', { tags: ['maps'] }, 'opencode/free'],
])("gives a task to OpenCode's free service only if it is named: the task %s", (_name, wish, model) => {
  const preferences = [{ tags: ['maps'], agentKind: 'opencode', updatedAt: 1 }]
  const all = { ...settings, crossagentRoutingOverrides: preferences }
  const ofB = { agentKind: 'b', model: 'b1' }
  const route = routeTask(wish, undefined, [agent('opencode', ['opencode/free']), agents[2]!], all, ofB)
  expect(route.selections[0]?.model).toBe(model)
})

it.each<Wish>([{ agent: 'paused' }, { model: 'hidden' }, { role: 'Builder' }])(
  'refuses to route a task that requests %j',
  (wish) => {
    expect(() => routeTask(wish, undefined, agents, settings, ofA)).toThrow(/list_agents|no crew/)
  },
)

const lead = agent('a', [], ['bypass', 'acceptEdits', 'default'])
const other = agent('b', [], ['yolo', 'acceptEdits', 'ask'])
it.each([
  [
    "with the same agent as its lead gets the lead's mode",
    { approvalPolicy: 'acceptEdits' },
    lead,
    false,
    'acceptEdits',
  ],
  [
    'with another agent than its lead must ask for permission, even if both agents have the same mode',
    { approvalPolicy: 'acceptEdits' },
    other,
    false,
    'ask',
  ],
  ['has full access if its lead has it', { approvalPolicy: 'bypass' }, other, false, 'yolo'],
  ['must ask for permission if its role forbids edits', { approvalPolicy: 'bypass' }, lead, true, 'default'],
  [
    'must ask for permission while its lead is in plan mode',
    { approvalPolicy: 'bypass', mode: 'plan' as const },
    other,
    false,
    'ask',
  ],
])('a helper %s', (_name, thread, member, noEdits, policy) => {
  expect(runRights(thread, lead, member, noEdits).approvalPolicy).toBe(policy)
})
