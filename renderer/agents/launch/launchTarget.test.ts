/*
 * Checks how picks and mode changes turn one launch target into the next, using two agents that
 * share permissions but differ in models. Agent 'a' has plain models, while 'b' also has a model
 * family, so the two routes through withModelPick are both exercised. The expected configs show
 * what survives a change and what is replaced.
 */
import { expect, it } from 'vitest'
import { testAgent, testCapabilities, testFamily } from '../testAgent.ts'
import { type LaunchChoices, type LaunchTarget, withModelPick, withPresentationMode } from './launchTarget.ts'

/**
 * The default 'ask' is deliberately not the first policy. If the default were ignored, the
 * fallback to the first option would give 'yolo' and the tests would notice.
 */
const permissions = {
  approvalPolicies: ['yolo', 'ask'].map((id) => ({ id, label: id })),
  defaultApprovalPolicy: 'ask',
  bypassPermissions: { approvalPolicy: 'yolo' },
  presentationMode: 'gui' as const,
}
const members = ['quick-low', 'steady-high']
const choices: LaunchChoices = {
  agents: [
    testAgent('a', testCapabilities(['a1', 'a2'], permissions)),
    testAgent(
      'b',
      testCapabilities(['b1', ...members], {
        ...permissions,
        efforts: ['low', 'high'],
        modelFamilies: [testFamily(members)],
      }),
    ),
  ],
  projectLocation: { kind: 'posix', path: '/p' },
}
const on = (config: Partial<LaunchTarget['config']>, agentKind = 'a'): LaunchTarget => ({
  agentKind,
  presentationMode: 'gui',
  config: { model: 'a1', ...config },
})

it('choosing another agent sets its default permissions, and keeps the enabled tools', () => {
  // 'strict' and fast don't reach agent 'b', because only the four tool flags are carried to
  // another agent. Tools that are off are missing from the result, not false.
  const next = withModelPick(on({ approvalPolicy: 'strict', browserMcp: true, fast: true }), choices, {
    agentKind: 'b',
    model: 'b1',
  })
  expect(next?.config).toEqual({ model: 'b1', effort: 'low', approvalPolicy: 'ask', browserMcp: true })
})

it('keeps the current permissions when another model of the same agent is chosen', () => {
  // The remembered 'yolo' would win if the stored settings were applied after the current ones.
  const remembering = { ...choices, providerConfigs: { a: { model: 'a1', approvalPolicy: 'yolo' } } }
  const next = withModelPick(on({ approvalPolicy: 'ask' }), remembering, { agentKind: 'a', model: 'a2' })
  expect(next?.config).toEqual({ model: 'a2', approvalPolicy: 'ask' })
})

it("drops the tools that aren't available in WSL", () => {
  const projectLocation = { kind: 'wsl', distro: 'U', linuxPath: '/p', uncPath: '\\\\wsl$\\U\\p' } as const
  const target = on({ chromeMcp: true, computerUse: true, crossagentMcp: true })
  expect(
    withModelPick(target, { ...choices, projectLocation }, { agentKind: 'a', model: 'a2' })?.config,
  ).toEqual({
    model: 'a2',
    approvalPolicy: 'ask',
    crossagentMcp: true,
  })
})

it('clears the effort for a model that already implies one, and refuses an unavailable model', () => {
  const pick = { agentKind: 'b', model: 'quick-low', selectionIntent: 'family' } as const
  const remembering = { ...choices, providerConfigs: { b: { model: 'b1', effort: 'high' } } }
  expect(withModelPick(on({}), remembering, pick)?.config).toMatchObject({ model: 'quick-low', effort: '' })
  // Here the target is already on 'b', so its own config, including thinking, goes to the family
  // lookup, which finds no member.
  expect(withModelPick(on({ model: 'b1', thinking: true }, 'b'), choices, pick)).toBeUndefined()
})

it("keeps the agent if the user chooses a presentation mode that it doesn't support", () => {
  const target = on({})
  const other = testAgent('c', testCapabilities(['c1'], { presentationModes: ['gui', 'terminal'] }))
  const agents = [...choices.agents, other]
  // toBe checks identity, because useProviderTargetSelection compares the objects to see whether
  // the mode changed.
  expect(withPresentationMode(target, { ...choices, agents }, 'terminal')).toBe(target)
})
