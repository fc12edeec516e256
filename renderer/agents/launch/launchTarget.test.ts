import { expect, it } from 'vitest'
import { testAgent, testCapabilities, testFamily } from '../testAgent.ts'
import { type LaunchChoices, type LaunchTarget, withModelPick, withPresentationMode } from './launchTarget.ts'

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

it('gives another agent its default permissions, not full access, and only the tools of the first', () => {
  const next = withModelPick(on({ approvalPolicy: 'strict', browserMcp: true, fast: true }), choices, {
    agentKind: 'b',
    model: 'b1',
  })
  expect(next?.config).toEqual({ model: 'b1', effort: 'low', approvalPolicy: 'ask', browserMcp: true })
})

it('does not bring back remembered permissions with another model of the same agent', () => {
  const remembering = { ...choices, providerConfigs: { a: { model: 'a1', approvalPolicy: 'yolo' } } }
  const next = withModelPick(on({ approvalPolicy: 'ask' }), remembering, { agentKind: 'a', model: 'a2' })
  expect(next?.config).toEqual({ model: 'a2', approvalPolicy: 'ask' })
})

it('drops the tools that WSL has no way to', () => {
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

it("leaves a family member its own effort, and refuses one that can't be had", () => {
  const pick = { agentKind: 'b', model: 'quick-low', selectionIntent: 'family' } as const
  const remembering = { ...choices, providerConfigs: { b: { model: 'b1', effort: 'high' } } }
  expect(withModelPick(on({}), remembering, pick)?.config).toMatchObject({ model: 'quick-low', effort: '' })
  expect(withModelPick(on({ model: 'b1', thinking: true }, 'b'), choices, pick)).toBeUndefined()
})

it('stays as it is for a mode that no agent has', () => {
  const target = on({})
  expect(withPresentationMode(target, choices, 'terminal')).toBe(target)
})
