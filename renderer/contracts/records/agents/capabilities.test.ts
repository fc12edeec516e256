import { expect, it } from 'vitest'
import { AgentStatusesSchema, AgentStatusSchema, AuthMethodSchema } from './agentStatus.ts'
import { resolveBuiltInMcpToggles, type BuiltInMcpRequest } from '../extensions/builtInMcp.ts'
import {
  allowsCrossagentMcp,
  carefulPolicy,
  scheduledPolicy,
  ProviderCapabilitiesSchema,
} from './capabilities.ts'

const status = { kind: 'claude', label: 'Claude', installed: true, authState: 'unknown', capabilities: {} }
const family = {
  model: 'm',
  label: 'M',
  selectors: [],
  bindings: { effort: 'model', fast: 'config' },
  members: [{ model: 'm', selections: {} }],
}

it('adds default values for capabilities that a host omits', () => {
  expect(AgentStatusSchema.parse(status).capabilities).toEqual({
    models: [],
    efforts: [],
    modelEfforts: {},
    modes: [],
    approvalPolicies: [],
    sandboxModes: [],
    supportsResume: false,
    supportsDirectInput: true,
    liveInputMode: 'terminal',
    presentationMode: 'terminal',
    settingDefs: [],
  })
  expect(AgentStatusesSchema.parse({ fromCache: false })).toEqual({ fromCache: false, windows: [], wsl: [] })
})

it.each([
  ['a status without capabilities', AgentStatusSchema, { ...status, capabilities: undefined }],
  ['agent statuses that do not say whether they are cached', AgentStatusesSchema, {}],
  [
    'a model family without members',
    ProviderCapabilitiesSchema,
    { modelFamilies: [{ ...family, members: [] }] },
  ],
  [
    'a model family with redundant values for an unknown setting',
    ProviderCapabilitiesSchema,
    { modelFamilies: [{ ...family, redundantValues: { mode: [] } }] },
  ],
  ['null instead of a list of models', ProviderCapabilitiesSchema, { models: null }],
])('rejects %s', (_name, schema, value) => {
  expect(schema.safeParse(value).success).toBe(false)
})

it.each([
  ['approve', ['auto', 'approve', 'smart_approve']],
  ['default', ['acceptEdits', 'default']],
  ['ask', ['trust', 'ask']],
  ['agent', ['ask', 'agent']],
  ['code', ['code', 'ask', 'debug', 'orchestrator']],
  ['accept-edits', ['auto-approve', 'accept-edits']],
])('selects %s as the strictest approval policy of %j', (careful, ids) => {
  const approvalPolicies = ids.map((id) => ({ id, label: id }))
  expect(carefulPolicy({ approvalPolicies })).toBe(careful)
})

it('selects no approval policy as the strictest if the agent is not known to ask under any', () => {
  const approvalPolicies = ['auto-approve', 'auto-high', 'turbo'].map((id) => ({ id, label: id }))
  expect(carefulPolicy({ approvalPolicies })).toBeUndefined()
})

it.each([
  ['the selected policy', 'yolo', 'default', ['default', 'yolo'], 'yolo'],
  [
    'the default policy if the agent asks for permission under it',
    undefined,
    'acceptEdits',
    ['default', 'acceptEdits'],
    'acceptEdits',
  ],
  [
    "Codex's default policy",
    undefined,
    'workspace-write',
    ['read-only', 'workspace-write'],
    'workspace-write',
  ],
  ['a stricter policy than an unknown default', undefined, 'auto', ['auto', 'approve'], 'approve'],
  [
    'a stricter policy than an unknown default if the selected one is gone',
    'old',
    'turbo',
    ['turbo', 'ask'],
    'ask',
  ],
  ['the default policy of an agent that never asks', undefined, 'build', ['mine', 'build'], 'build'],
])('runs schedules with %s', (_name, selected, defaultApprovalPolicy, ids, policy) => {
  const approvalPolicies = ids.map((id) => ({ id, label: id }))
  expect(scheduledPolicy({ approvalPolicies, defaultApprovalPolicy }, selected)).toBe(policy)
})

it('keeps the arguments of a terminal sign-in method, and accepts a method without a type', () => {
  const method = { id: 'a', name: 'A' }
  expect(AuthMethodSchema.parse({ ...method, type: 'terminal', args: ['login'] })).toHaveProperty('args', [
    'login',
  ])
  expect(AuthMethodSchema.parse(method)).toEqual(method)
})

it.each<[string, Partial<BuiltInMcpRequest>, object]>([
  ['those that the settings enable', {}, { browserMcp: true, chromeMcp: true }],
  [
    'none for desktop programs inside WSL',
    { environment: { kind: 'wsl', distro: 'd' } },
    { browserMcp: true },
  ],
  [
    'one that this launch enables, even inside WSL',
    { environment: { kind: 'wsl', distro: 'd' }, overrides: { chrome: true } },
    { browserMcp: true, chromeMcp: true },
  ],
  ['none if the agent runs in a terminal', { mode: 'terminal' }, {}],
  ['none if the agent does not report its support', { capabilities: {} }, {}],
  [
    'one that a plugin needs',
    { pluginServerIds: ['computer-use'] },
    { browserMcp: true, chromeMcp: true, computerUse: true },
  ],
  [
    'none that the user has disabled',
    {
      settings: { enabledMcpServers: {}, disabledBuiltInMcpServers: { chrome: true } },
      overrides: { chrome: true },
    },
    {},
  ],
])('attaches the right built-in MCP servers: %s', (_name, change, toggles) => {
  const request: BuiltInMcpRequest = {
    settings: { enabledMcpServers: { browser: true, chrome: true }, disabledBuiltInMcpServers: {} },
    capabilities: { mcpScope: { gui: 'launch', terminal: 'none' } },
    mode: 'gui',
    environment: { kind: 'native' },
    ...change,
  }
  expect(resolveBuiltInMcpToggles(request)).toEqual(toggles)
})

it('lets an agent with its own MCP settings lead a crew only if its MCP requests identify the session', () => {
  const own = { mcpConfigSource: 'agentSettings', mcpScope: { gui: 'always' } } as const
  expect(allowsCrossagentMcp({ ...own, crossagentMcpRouting: 'thread-token' }, 'gui')).toBe(false)
  expect(allowsCrossagentMcp({ ...own, crossagentMcpRouting: 'provider-session' }, 'gui')).toBe(true)
  expect(allowsCrossagentMcp({ ...own, crossagentMcpRouting: 'provider-session' }, 'terminal')).toBe(false)
})
