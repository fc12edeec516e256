/*
 * Checks which agents and models are offered as crew helpers, in which order, and which one is
 * suggested by default. All tests share one list of agents, in which 'a' and 'b' are usable and
 * each of the others is excluded for a different reason.
 */
import { expect, it } from 'vitest'
import type { CrossagentRouting } from '../../contracts/procedures/groups/agents.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { ProviderCapabilitiesSchema } from '../../contracts/records/agents/capabilities.ts'
import { rankCrewHelperProviders } from './rankCrewHelperProviders.ts'

/**
 * Only the fields that matter here are set, hence the cast. The sign-in state defaults to
 * 'unknown', which must be accepted.
 */
const agent = (kind: string, models: string[], authState = 'unknown') =>
  ({
    kind,
    label: kind,
    installed: true,
    authState,
    capabilities: ProviderCapabilitiesSchema.parse({
      models: models.map((id) => ({ id, label: id })),
      presentationMode: 'gui',
    }),
  }) as AgentStatus

const statuses = [
  agent('a', ['a-max', 'gemini', 'a-hidden']),
  agent('b', ['b-pro', 'b-mini', 'b-lite']),
  agent('signed-out', ['x'], 'missing'),
  agent('paused', ['x']),
  agent('emptied', ['x']),
]
/**
 * 'emptied' passes the checks on the agent itself, but its single model is hidden for helpers, so
 * it must disappear for having no models left.
 */
const settings = {
  disabledAgents: [],
  hiddenModels: { a: ['a-hidden'] },
  crossagentPausedProviders: ['paused'],
  crossagentHiddenModels: { emptied: ['x'] },
}
const offered = (routing?: CrossagentRouting) =>
  rankCrewHelperProviders(statuses, settings, routing).providers.flatMap(({ capabilities }) =>
    capabilities.models.map(({ id }) => id),
  )

it('offers as helpers all visible models of agents that are signed in and not paused', () => {
  expect(offered()).toEqual(['a-max', 'gemini', 'b-pro', 'b-mini', 'b-lite'])
})

it("offers only the models that the host has ranked, in the host's order", () => {
  // 'b' comes before 'a' here, the reverse of `statuses`. Models that aren't listed, such as
  // 'b-pro' and 'gemini', must drop out.
  const ranked = [
    ['b', 'b-lite'],
    ['a', 'a-max'],
  ].map(([provider, id]) => ({ provider, model: { id } }))
  expect(offered({ providers: [{ kind: 'b' }, { kind: 'a' }], ranked } as CrossagentRouting)).toEqual([
    'b-lite',
    'a-max',
  ])
})

// Each row holds the lead's agent, its model and the expected helper. The helper may belong to
// another agent: 'a-max' gets 'b-mini'.
it.each([
  ['a', 'a-max', 'b-mini'],
  ['b', 'b-mini', 'b-lite'],
])('for the agent %s with the model %s, suggests %s as a cheaper helper', (agentKind, model, helper) => {
  expect(rankCrewHelperProviders(statuses, settings).defaultSelectionFor({ agentKind, model })?.model).toBe(
    helper,
  )
})
