import { expect, it } from 'vitest'
import { parseSharedSettings, parseSharedSettingsWithFlags } from './parseSharedSettings.ts'
import { DEFAULT_SHARED_SETTINGS, type SharedSettings } from './sharedSettings.ts'

const selection = { agentKind: 'claude', model: 'opus' }
const crew = (id: string, roles: object[] = [{ id: 'review', label: 'Review', selection }]) => ({
  id,
  name: 'Crew',
  lead: selection,
  roles,
  policy: 'crew-first',
})
const server = (name: string, transport: object) => ({ id: name, name, transport })

it.each([null, undefined, [], 'settings', 7])('uses the default settings if %j is stored', (stored) => {
  expect(parseSharedSettingsWithFlags(stored)).toEqual({
    settings: DEFAULT_SHARED_SETTINGS,
    acpAliasMigrated: false,
  })
})

it.each<[string, object, Partial<SharedSettings>]>([
  [
    'keeps sound keys beside broken ones',
    { scrollSpeed: 11, guiChatFontSize: 12.5, terminalFontFamily: 'a\tb', locale: 'de', unknown: 1 },
    { scrollSpeed: 2, guiChatFontSize: 13, terminalFontFamily: '', locale: 'de' },
  ],
  [
    'drops a broken group, but not the list of meters that are off',
    { usage: { refreshIntervalMinutes: 1, showEstimatedCost: true, disabledProviders: ['grok'] } },
    { usage: { ...DEFAULT_SHARED_SETTINGS.usage, disabledProviders: ['grok'] } },
  ],
  [
    'has all meters on without a list',
    {},
    { usage: { ...DEFAULT_SHARED_SETTINGS.usage, disabledProviders: [] } },
  ],
  [
    'reads memory member by member',
    { memory: { enabled: true, learning: 'yes', syncEnabled: false } },
    { memory: { ...DEFAULT_SHARED_SETTINGS.memory, enabled: true, learning: true, syncEnabled: false } },
  ],
  [
    'reads retired speech models',
    { audio: { transcriptionModel: 'moonshine-base', useWebGpu: false } },
    { audio: { ...DEFAULT_SHARED_SETTINGS.audio, transcriptionModel: 'tiny', useWebGpu: false } },
  ],
  [
    'takes credentials out of server addresses',
    {
      mcpServers: [
        server('docs', { type: 'http', url: 'https://me:pw@mcp.example/v1?x=1#token' }),
        server('broken', { type: 'http', url: 'nowhere' }),
      ],
    },
    {
      mcpServers: [
        {
          ...server('docs', { type: 'http', url: 'https://mcp.example/v1?x=1', headers: {} }),
          description: '',
          enabled: true,
          timeoutMs: 30_000,
        },
      ] as SharedSettings['mcpServers'],
    },
  ],
  [
    'keeps the machines whose key and settings are sound',
    {
      machineSettings: {
        'remote:desk/wsl:Debian': { disabledAgents: ['grok'] },
        'remote:': {},
        local: { providerOrder: 'claude' },
      },
    },
    { machineSettings: { 'remote:desk/wsl:Debian': { disabledAgents: ['grok'] } } },
  ],
  [
    'has no native dumps without crash reports',
    { privacy: { nativeCrashDumps: true, consentDecided: true } },
    {
      privacy: {
        productAnalytics: false,
        crashReports: false,
        nativeCrashDumps: false,
        consentDecided: true,
      },
    },
  ],
  [
    'reads the older merge switch',
    { prAutoMergeDefault: true, prWatchDefault: true },
    { prAutomationDefault: 'merge' },
  ],
  ['reads the older watch switch', { prWatchDefault: true }, { prAutomationDefault: 'fix' }],
  ['reads the older sleep choice', { preventSleep: 'always' }, { preventSleepWhen: ['always'] }],
  ['reads the oldest sleep switches', { preventSleepWhileWorking: false }, { preventSleepWhen: ['working'] }],
  [
    'keeps a server switched off',
    { enabledMcpServers: { crossagents: false } },
    { enabledMcpServers: { crossagents: false } },
  ],
  [
    'completes shortcuts',
    { sidebarShortcutOrder: ['schedules', 'settings:git', 'schedules'] },
    {
      sidebarShortcutOrder: ['schedules', 'settings:git', 'pullRequests', 'githubActions'],
    },
  ],
  [
    'drops an optional selection that is broken',
    { commitGenSelection: { model: 'x', surprise: 1 }, titleGenSelection: { model: 'y' } },
    { titleGenSelection: { model: 'y' } },
  ],
])('%s', (_name, stored, expected) => {
  const settings = parseSharedSettings(stored)
  expect(settings).toMatchObject(expected)
  expect(settings).not.toHaveProperty('commitGenSelection')
  expect(parseSharedSettings(structuredClone(settings))).toEqual(settings)
})

it('keeps the first 24 valid crews', () => {
  const crews = [
    crew('a'),
    crew('a'),
    crew('empty', [{ id: 'r', label: '  ', selection }]),
    ...Array.from({ length: 30 }, (_, index) => crew(`crew-${index}`)),
  ]
  const settings = parseSharedSettings({
    crews,
    wslCrews: { '': [crew('a')], Debian: [crew('a'), { id: 'broken' }] },
  })
  expect(settings.crews.map(({ id }) => id)).toEqual([
    'a',
    ...Array.from({ length: 23 }, (_, index) => `crew-${index}`),
  ])
  expect(settings.wslCrews).toEqual({ Debian: [crew('a')] })
})

it('replaces the ids of renamed models', () => {
  const old = { agentKind: 'qwen', modelId: 'qwen3.8-max-preview', presentationMode: 'gui' }
  const settings = parseSharedSettings({
    providerConfigs: { qwen: { model: old.modelId } },
    providerModelPreferences: { qwen: { [old.modelId]: { fast: true }, 'qwen3.8-max': { effort: 'High' } } },
    hiddenModels: { qwen: ['qwen3.8-max', old.modelId] },
    favoriteModels: [old, { ...old, modelId: 'qwen3.8-max' }],
    recentModels: [old],
    commitGenProvider: 'qwen',
    commitGenModel: old.modelId,
    crews: [{ ...crew('a'), lead: { agentKind: 'qwen', model: old.modelId } }],
  })
  expect(JSON.stringify(settings)).not.toContain(old.modelId)
  expect(settings).toMatchObject({
    providerModelPreferences: { qwen: { 'qwen3.8-max': { effort: 'High' } } },
    hiddenModels: { qwen: ['qwen3.8-max'] },
    favoriteModels: [{ modelId: 'qwen3.8-max' }],
    recentModels: [],
    commitGenModel: 'qwen3.8-max',
  })
})
