import { expect, it, vi } from 'vitest'
import { isModeToggleControl } from '../controls/controlFacts.ts'
import { getProviderComposerControls, getProviderSlashCommands } from '../registries.ts'
import type { ProviderCapabilities } from '../../contracts/records/agents/capabilities.ts'
import { PROVIDER_KINDS } from '../../contracts/records/agents/providerKind.ts'
import type { ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'
import { getProviderIconComponent } from '../../agents/icon/providerIconRegistry.ts'
import { getProviderPrimaryModels, parseModelPrice } from '../../agents/menu/modelMenuRegistries.ts'
import { startProviderLoginWatcher } from '../../agents/providerLoginWatchers.ts'
import '../providerModules.ts'
import { testAgent, testCapabilities } from '../../agents/testAgent.ts'

const refreshAgentStatusOn = vi.hoisted(() => vi.fn())
vi.mock('../../agents/statuses/detectAgents.ts', () => ({ refreshAgentStatusOn }))

const options = (...ids: string[]) => ids.map((id) => ({ id, label: id }))
function controlsOf(kind: string, capabilities: ProviderCapabilities, config: Partial<ThreadConfig> = {}) {
  const onConfigChange = vi.fn()
  const context = { capabilities, config: { model: 'm', ...config }, isDisabled: false, onConfigChange }
  return { controls: getProviderComposerControls(kind)?.(context) ?? [], onConfigChange }
}

it.each([...PROVIDER_KINDS.filter((kind) => kind !== 'pi'), 'acp-generic:goose'])(
  '%s has an icon, the command /model, and a menu that lists even unknown permission policies',
  (kind) => {
    expect(getProviderIconComponent(kind)).toBeDefined()
    expect(getProviderSlashCommands(kind)?.resolveLocalAction?.('/model')).toBeDefined()
    const approvalPolicies = options('careful', 'wild')
    const { controls } = controlsOf(kind, testCapabilities(['m'], { approvalPolicies }), {
      approvalPolicy: 'wild',
    })
    expect(controls).toMatchObject([{ iconKind: 'permission', value: 'wild', options: approvalPolicies }])
  },
)

it.each(PROVIDER_KINDS.filter((kind) => !['deepseek', 'grok', 'pi'].includes(kind)))(
  '%s has one control for plan mode',
  (kind) => {
    const { controls } = controlsOf(kind, testCapabilities(['m'], { modes: ['agent', 'plan'] }))
    expect(controls.filter(isModeToggleControl)).toHaveLength(1)
  },
)

it.each([
  ['qwen', 'never'],
  ['opencode', 'yolo'],
])('%s offers a switch for full access only if the agent has a policy for it', (kind, approvalPolicy) => {
  const none = testCapabilities(['m'], { approvalPolicies: [] })
  expect(controlsOf(kind, none).controls).toEqual([])
  const { controls } = controlsOf(kind, { ...none, bypassPermissions: { approvalPolicy } })
  expect(controls).toMatchObject([{ iconKind: 'permission', isSelected: false }])
})

it('a Codex preset sets the approval policy and the sandbox together', () => {
  const capabilities = testCapabilities(['m'], {
    approvalPolicies: options('on-request', 'never'),
    sandboxModes: options('read-only', 'danger-full-access'),
  })
  const { controls, onConfigChange } = controlsOf('codex', capabilities, {
    approvalPolicy: 'never',
    sandboxMode: 'read-only',
  })
  const [menu] = controls
  expect(menu).toMatchObject({
    value: 'custom-permissions',
    options: [{}, { id: 'read-only' }, { id: 'full-access' }],
  })
  if (menu?.kind === 'menu') for (const id of ['custom-permissions', 'read-only']) menu.onChange?.(id)
  expect(onConfigChange.mock.calls).toEqual([[{ approvalPolicy: 'on-request', sandboxMode: 'read-only' }]])
})

it("keeps the effort when the user selects another lead model for Devin's Fusion", () => {
  const leads = ['A Low', 'A Extra High Thinking', 'B Low', 'B Extra High']
  const family = {
    model: 'A Low',
    label: 'Fusion',
    selectors: [
      { id: 'lead', labelKey: 'modelSelection.lead', options: options(...leads) },
      { id: 'sidekick', labelKey: 'modelSelection.sidekick', options: options('S') },
    ],
    bindings: { effort: 'config', fast: 'config' } as const,
    members: leads.map((lead) => ({ model: lead, selections: { lead, sidekick: 'S' } })),
  }
  const { controls, onConfigChange } = controlsOf(
    'devin',
    testCapabilities(leads, { modelFamilies: [family] }),
    { model: leads[1] },
  )
  const lead = controls.find((control) => control.kind === 'effort-context')?.familySelection?.columns[0]
  expect(lead).toMatchObject({
    models: { options: options('A', 'B'), value: 'A' },
    effort: { value: 'xhigh' },
  })
  lead?.models.onChange('B')
  expect(onConfigChange).toHaveBeenCalledWith({ model: 'B Extra High' }, 'family-resolved')
})

const price = (input: number) => `$${input} / 1M Input · $0.3 / 1M Cached input · $15 / 1M Output`
it.each([
  ['Free', 'Free'],
  [`${price(3)}\n${price(1.5)}`, '$1.5–3 / $15'],
  [`${price(3)} · Sidekick: Free`, '$3 / $15 + Free'],
])('reads the price %j as %s', (description, hint) => {
  expect(parseModelPrice('devin', description)?.hint).toBe(hint)
})

it.each([
  ['only one of two prices includes a sidekick', `${price(3)} · Sidekick: Free\n${price(3)}`],
  ['another line follows', `${price(3)}\nA fine model`],
  ['other text follows', `${price(3)} · Sidekick: Free · More`],
])("reads no price from a Devin model's description if %s", (_name, description) => {
  expect(parseModelPrice('devin', description)).toBeUndefined()
})

it('suggests the newest Claude model of each family', () => {
  const models = [
    'claude-opus-4-20250514',
    'claude-opus-4-9',
    'claude-opus-4-10',
    'claude-3.5-haiku',
    'claude-haiku-4',
    'opus',
  ]
  expect(getProviderPrimaryModels('claude', testCapabilities(models))).toEqual([
    'claude-opus-4-10',
    'claude-haiku-4',
    'opus',
  ])
})

it("keeps checking the project's host for a DeepSeek sign-in after an error, and reports it once", async () => {
  vi.useFakeTimers()
  const signedIn = testAgent('deepseek', testCapabilities([]))
  const status = { ...signedIn, authState: 'missing' } as const
  refreshAgentStatusOn
    .mockRejectedValueOnce(new Error('offline'))
    .mockResolvedValueOnce(status)
    .mockResolvedValue(signedIn)
  const onAuthenticated = vi.fn()
  startProviderLoginWatcher({ status, project: { remoteServerId: 'far' }, onAuthenticated })
  await vi.advanceTimersByTimeAsync(20_000)
  expect(refreshAgentStatusOn.mock.calls.map(([, host]) => host)).toEqual(['far', 'far', 'far'])
  expect([onAuthenticated.mock.calls.length, vi.getTimerCount()]).toEqual([1, 0])
  vi.useRealTimers()
})
