/*
 * Checks the composer's model controls from the outside: each test builds them for a small
 * invented agent, presses a shortcut or picks a model, and compares the configurations sent to a
 * mock. The helper that builds the controls creates a new mock each time, so changes from one
 * build don't show up in another. The controls don't update themselves after a change, so a test
 * that needs another starting point builds again.
 */
import { expect, it, vi } from 'vitest'
import { testAgent, testCapabilities, testFamily } from '../../../agents/testAgent.ts'
import type { ProviderCapabilities } from '../../../contracts/records/agents/capabilities.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { CrewBinding, ThreadConfig } from '../../../contracts/records/threads/threadConfig.ts'
import { registerProviderComposerControls } from '../../registries.ts'
import type { ComposerControl, CrewRosterModel } from '../../types.ts'
import { buildDefaultComposerControls } from '../builders.ts'
import { effortBars } from '../EffortBarsIcon.tsx'
import { placeCrewControl } from '../placeCrewControl.ts'
import { type ComposerAction, runComposerControlAction } from '../runComposerControlAction.ts'
import { buildThreadModelControls, type ThreadModelControlsInput } from './buildThreadModelControls.ts'

// Runs before the tests, so that the agent kind used by all of them has the default controls
// registered.
registerProviderComposerControls('agent', buildDefaultComposerControls)

const option = (id: string) => ({ id, label: id })
/**
 * The models differ on purpose: "big" has two efforts and fast mode, while "small" has a single
 * effort and no fast mode.
 */
const offered = testCapabilities(['big', 'small', 'hidden'], {
  modelEfforts: { big: ['low', 'high'], small: ['low'] },
  fastModels: ['big'],
  modes: ['agent', 'plan'],
  approvalPolicies: ['ask', 'acceptEdits', 'all'].map(option),
})
const crew: CrewBinding = {
  version: 1,
  policy: 'crew-first',
  roles: [{ id: 'r', label: 'R', selection: { agentKind: 'agent', model: 'big' } }],
}

function build(
  config: ThreadConfig,
  input: Partial<ThreadModelControlsInput> = {},
  capabilities: ProviderCapabilities = offered,
) {
  const onConfigChange = vi.fn()
  const thread = {
    agentKind: 'agent',
    presentationMode: 'gui',
    canResumeWithConfig: true,
    config,
    ...input.thread,
  } as Thread
  // The merged thread must come after the input. A test may pass only part of a thread, and that
  // part would otherwise replace the complete one.
  const controls = buildThreadModelControls({
    agentStatus: testAgent('agent', capabilities),
    onConfigChange,
    ...input,
    thread,
  })
  const menu = controls.find((control) => control.kind === 'provider-model')!
  return {
    controls,
    menu,
    // Each call has one argument, so flattening the calls gives the list of configurations in the
    // order they were sent.
    changes: () => onConfigChange.mock.calls.flat() as ThreadConfig[],
    pick: (model: string) => menu.onChange({ agentKind: 'agent', model }),
  }
}

const press = (action: ComposerAction, controls: ComposerControl[]) =>
  runComposerControlAction(action, { controls, onOpenModelPicker: () => undefined })
/**
 * Toggles share one kind, so they are listed by label to tell them apart.
 */
const kinds = (controls: ComposerControl[]) =>
  controls.map((control) => (control.kind === 'toggle' ? control.label : control.kind)).join(' ')

it('shows only controls that the model supports, and keeps a hidden model listed while it is in use', () => {
  expect(kinds(build({ model: 'big' }).controls)).toBe('provider-model effort-context Fast Work menu')
  // Both "small" and "hidden" are hidden here, but "small" is the thread's model, so only "hidden"
  // drops out of the menu. The one effort of "small" isn't a choice, hence no effort control.
  const { controls, menu } = build({ model: 'small' }, { hiddenModelIds: ['small', 'hidden'] })
  expect(kinds(controls)).toBe('provider-model Work menu')
  expect(menu.providers[0]?.capabilities.models.map(({ id }) => id)).toEqual(['big', 'small'])
})

it.each<[ComposerAction, Partial<ThreadConfig>]>([
  ['toggle-work-plan', { mode: 'plan' }],
  ['cycle-effort', { effort: 'low' }],
  ['toggle-fast', { fast: true }],
  ['cycle-permission', { approvalPolicy: 'acceptEdits' }],
])('the shortcut %s only sets %j', (action, patch) => {
  // "high" is the last effort of "big", so cycling wraps round to "low".
  const config = { model: 'big', effort: 'high' }
  const { controls, changes } = build(config)
  expect(press(action, controls)).toBe(true)
  // Comparing the whole configuration proves that values worked out for display aren't written
  // into it.
  expect(changes()).toEqual([{ ...config, ...patch }])
  // This thread can't resume with a new configuration and isn't launching, so its controls are
  // disabled and the shortcut reports that it did nothing.
  expect(press(action, build(config, { thread: { canResumeWithConfig: false } as Thread }).controls)).toBe(
    false,
  )
})

/**
 * The shortcut counts as handled even when the policy stays the same, so only the returned list
 * tells whether something changed.
 */
function cyclePermission(approvalPolicy: string, policies: string[]) {
  const capabilities = { ...offered, approvalPolicies: policies.map(option) }
  const { controls, changes } = build({ model: 'big', approvalPolicy }, {}, capabilities)
  expect(press('cycle-permission', controls)).toBe(true)
  return changes().map((config) => config.approvalPolicy)
}

// In the first row the next policy would be "bypass", which is skipped, so the cycle wraps to
// "ask". The second row shows that full access can still be left this way.
it.each([
  ['acceptEdits', ['ask', 'acceptEdits', 'bypass'], 'ask'],
  ['bypass', ['ask', 'acceptEdits', 'bypass'], 'ask'],
  ['default', ['default', 'accept-edits', 'auto-approve'], 'accept-edits'],
  ['agent-full-access', ['ask', 'agent-full-access'], 'ask'],
  ['never', ['default', 'never'], 'default'],
])(
  'with the policy %s selected among %j, the permission shortcut selects %s, never full access',
  (selected, policies, next) => expect(cyclePermission(selected, policies)).toEqual([next]),
)

// In the first row neither "auto" nor "smart_approve" may be reached from "approve", so no change
// is sent.
it.each([
  ['approve', ['auto', 'approve', 'smart_approve']],
  ['ask', ['ask', 'agent-full-access']],
  ['default', ['default', 'never']],
])(
  'with the policy %s selected among %j, the permission shortcut changes nothing rather than give full access',
  (selected, policies) => expect(cyclePermission(selected, policies)).toEqual([]),
)

// The expected object has no crew, because a pick without crew options removes it.
it('selecting a model restores the settings last used with it, and removes the crew', () => {
  const toBig = build(
    { model: 'small', crew },
    { modelPreferences: { big: { effort: 'high', fast: false } } },
  )
  toBig.pick('big')
  expect(toBig.changes()).toEqual([
    { model: 'big', effort: 'high', fast: false, thinking: false, contextSize: '' },
  ])
  // No preference is stored for "small", so neither "high" nor fast mode carries over, and the
  // effort becomes the only one it offers.
  const toSmall = build({ model: 'big', effort: 'high', fast: true })
  toSmall.pick('small')
  expect(toSmall.changes()).toMatchObject([{ model: 'small', effort: 'low', fast: false }])
})

it('selects another model of the same family when the effort changes', () => {
  const members = ['quick-low', 'quick-high']
  const { controls, changes } = build(
    { model: 'quick-low' },
    {},
    testCapabilities(members, { modelFamilies: [testFamily(members)] }),
  )
  press('cycle-effort', controls)
  // The effort is now part of the model id, so the separate setting is cleared.
  expect(changes()).toMatchObject([{ model: 'quick-high', effort: '' }])
})

it('the crew control replaces the controls for effort and fast mode, but their shortcuts still work', () => {
  const { controls, changes } = build({ model: 'big' })
  const placed = placeCrewControl(controls, {
    crewSection: { entries: [], onSelect: () => undefined },
    roster: { isDisabled: false } as CrewRosterModel,
  })
  expect(kinds(placed)).toBe('provider-model crew Work menu')
  // The shortcut runs on the list after placement, where the fast toggle is no longer visible as a
  // control of its own.
  press('toggle-fast', placed)
  expect(changes()).toMatchObject([{ fast: true }])
})

it('lights one more bar of the effort icon for each higher effort level', () => {
  const efforts = ['none', 'low', 'medium', 'high']
  // "none" lights no bar although it is in the list, and neither does an effort that the list
  // lacks.
  expect([...efforts, 'other'].map((effort) => effortBars(effort, efforts).lit)).toEqual([0, 1, 2, 3, 0])
  expect(effortBars('high', ['high'])).toEqual({ bars: 1, lit: 1 })
})
