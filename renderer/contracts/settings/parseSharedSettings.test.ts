/*
 * Feeds missing, invalid and outdated documents to the settings parser and checks what it makes of
 * them. Values are first parsed key by key, where an invalid one falls back to its default. Then
 * lists of entries that users created are filtered item by item, and finally migrateSharedSettings
 * converts old forms. The table test also parses its own results again, because the migration runs
 * on every read and must leave a current document unchanged.
 */
import { expect, it } from 'vitest'
import { parseSharedSettings, parseSharedSettingsWithFlags } from './parseSharedSettings.ts'
import { DEFAULT_SHARED_SETTINGS, type SharedSettings } from './sharedSettings.ts'

const selection = { agentKind: 'claude', model: 'opus' }
/**
 * The default role makes the crew valid. A test passes other roles to get a crew that the parser
 * drops.
 */
const crew = (id: string, roles: object[] = [{ id: 'review', label: 'Review', selection }]) => ({
  id,
  name: 'Crew',
  lead: selection,
  roles,
  policy: 'crew-first',
})
const server = (name: string, transport: object) => ({ id: name, name, transport })

it.each([
  ['nothing', undefined],
  ['null', null],
  ['a list', []],
  ['a text', 'settings'],
  ['a number', 7],
])('uses the default settings if %s is stored', (_name, stored) => {
  // A stored value that isn't a record is parsed like an empty one, so its keys fall back to their
  // defaults. The parser then returns before the migration, with the flag set to false.
  expect(parseSharedSettingsWithFlags(stored)).toEqual({
    settings: DEFAULT_SHARED_SETTINGS,
    acpAliasMigrated: false,
  })
})

// Each row has a description, the stored document and the expected part of the result. The
// disabled usage meters survive an invalid group because the migration reads them from the stored
// document, not from the parsed settings. If both old pull request switches are on, merging wins,
// as it is checked first. A false preventSleepWhileWorking still gives ['working'], since the
// migration looks for the key and not for its value.
it.each<[string, object, Partial<SharedSettings>]>([
  [
    'keeps valid fields beside invalid ones',
    { scrollSpeed: 11, guiChatFontSize: 12.5, terminalFontFamily: 'a\tb', locale: 'de', unknown: 1 },
    { scrollSpeed: 2, guiChatFontSize: 13, terminalFontFamily: '', locale: 'de' },
  ],
  [
    'drops an invalid group, but keeps the list of disabled usage meters',
    { usage: { refreshIntervalMinutes: 1, showEstimatedCost: true, disabledProviders: ['grok'] } },
    { usage: { ...DEFAULT_SHARED_SETTINGS.usage, disabledProviders: ['grok'] } },
  ],
  [
    'enables all usage meters if no list is stored',
    {},
    { usage: { ...DEFAULT_SHARED_SETTINGS.usage, disabledProviders: [] } },
  ],
  [
    'replaces an invalid memory setting by its default, and keeps the others',
    { memory: { enabled: true, learning: 'yes', syncEnabled: false } },
    { memory: { ...DEFAULT_SHARED_SETTINGS.memory, enabled: true, learning: true, syncEnabled: false } },
  ],
  [
    'replaces retired speech models',
    { audio: { transcriptionModel: 'moonshine-base', useWebGpu: false } },
    { audio: { ...DEFAULT_SHARED_SETTINGS.audio, transcriptionModel: 'tiny', useWebGpu: false } },
  ],
  [
    'removes credentials from server addresses',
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
    'keeps only machines with a valid key and valid settings',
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
    'disables native crash dumps if crash reports are off',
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
    'converts the former setting for merging pull requests',
    { prAutoMergeDefault: true, prWatchDefault: true },
    { prAutomationDefault: 'merge' },
  ],
  [
    'converts the former setting for watching pull requests',
    { prWatchDefault: true },
    { prAutomationDefault: 'fix' },
  ],
  [
    'converts the former setting for preventing sleep',
    { preventSleep: 'always' },
    { preventSleepWhen: ['always'] },
  ],
  [
    'converts the oldest settings for preventing sleep',
    { preventSleepWhileWorking: false },
    { preventSleepWhen: ['working'] },
  ],
  [
    'keeps a built-in MCP server disabled',
    { enabledMcpServers: { crossagents: false } },
    { enabledMcpServers: { crossagents: false } },
  ],
  [
    'adds missing sidebar shortcuts',
    { sidebarShortcutOrder: ['schedules', 'settings:git', 'schedules'] },
    {
      sidebarShortcutOrder: ['schedules', 'settings:git', 'pullRequests', 'githubActions'],
    },
  ],
  [
    'drops an invalid model selection, and keeps a valid one',
    { commitGenSelection: { model: 'x', surprise: 1 }, titleGenSelection: { model: 'y' } },
    { titleGenSelection: { model: 'y' } },
  ],
])('parsing stored settings %s', (_name, stored, expected) => {
  const settings = parseSharedSettings(stored)
  // Compares only the settings named in the row, but lists among them must also have the same
  // length and order.
  expect(settings).toMatchObject(expected)
  // The match above ignores extra keys, so the dropped selection needs its own check. It can run
  // for every row, as just one of them stores this key.
  expect(settings).not.toHaveProperty('commitGenSelection')
  expect(parseSharedSettings(structuredClone(settings))).toEqual(settings)
})

it('keeps the first 24 valid crews', () => {
  // Neither the repeated id nor the crew with a blank role label uses up a place. The 24 crews
  // kept are therefore a and crew-0 to crew-22.
  const crews = [
    crew('a'),
    crew('a'),
    crew('empty', [{ id: 'r', label: '  ', selection }]),
    ...Array.from({ length: 30 }, (_, index) => crew(`crew-${index}`)),
  ]
  // An empty distribution name is dropped together with its valid crew, while Debian loses just
  // the broken one.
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
  // Preferences, hidden models and favorites contain both the old id and the new one, so renaming
  // makes them collide. Both lists must end up with one entry, and the effort stored under the new
  // id must survive.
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
  // Searching the serialized document also covers object keys and places that the match below
  // doesn't name, such as the provider's config and the crew's lead.
  expect(JSON.stringify(settings)).not.toContain(old.modelId)
  expect(settings).toMatchObject({
    providerModelPreferences: { qwen: { 'qwen3.8-max': { effort: 'High' } } },
    hiddenModels: { qwen: ['qwen3.8-max'] },
    favoriteModels: [{ modelId: 'qwen3.8-max' }],
    recentModels: [],
    commitGenModel: 'qwen3.8-max',
  })
})
