import { beforeEach, expect, it, vi } from 'vitest'
import { ports } from './ports.ts'
import { readSettingsCopy } from './settingsCopy.ts'
import { DEFAULT_SHARED_SETTINGS, type SharedSettings } from './sharedSettings.ts'
import { flushSharedSettings, startSharedSettings, useSharedSettingsStore } from './sharedSettingsStore.ts'

const texts = new Map<string, string>()
vi.stubGlobal('localStorage', {
  getItem: (key: string) => texts.get(key) ?? null,
  setItem: (key: string, text: string) => void texts.set(key, text),
})

const palette = { bg: '#000', surface: '#000', fg: '#fff', accent: '#00f', accentFg: '#fff', border: '#333' }
const theme = { id: 'custom:night', version: 1 as const, label: 'Night', light: palette, dark: palette }
const setAgentSecretSetting = vi.fn(() => Promise.resolve())
let written: Partial<SharedSettings> | undefined

ports.settingsHost = {
  getSharedSettings: () =>
    Promise.resolve({
      ...DEFAULT_SHARED_SETTINGS,
      themeMode: 'light',
      agentSettings: { cursor: { sdkApiKey: 'secret-1' } },
      agentInstances: {
        work: { id: 'work', driver: 'codex', environment: { TOKEN: { value: 'secret-2', sensitive: true } } },
      },
      mcpServers: [
        {
          id: 'docs',
          name: 'docs',
          transport: { type: 'http', url: 'https://mcp.example', headers: { Authorization: 'secret-3' } },
        },
      ],
      machineSettings: { local: { agentSettings: { cursor: { sdkApiKey: 'secret-4' } } } },
    }),
  setSharedSettings: (settings) => Promise.resolve((written = settings)),
  setAgentSecretSetting,
}
await startSharedSettings()
const hydrated = useSharedSettingsStore.getState()
const actions = hydrated

beforeEach(() => useSharedSettingsStore.setState(hydrated, true))

it('stores a copy of the settings in the browser, without secrets', async () => {
  actions.setScrollSpeed(7)
  await flushSharedSettings()
  expect(readSettingsCopy()).toMatchObject({ themeMode: 'light', scrollSpeed: 7 })
  expect([...texts.values()].join()).not.toContain('secret')
})

it('writes settings as plain data that can be sent over IPC', async () => {
  actions.setScrollSpeed(8)
  await flushSharedSettings()
  expect(structuredClone(written)).toMatchObject({ scrollSpeed: 8 })
})

it("keeps the current API key if the host can't store the new one", async () => {
  setAgentSecretSetting.mockRejectedValueOnce(new Error('Keychain locked'))
  await expect(actions.setAgentSecretSetting('cursor', 'sdkApiKey', 'new')).rejects.toThrow('Keychain locked')
  expect(useSharedSettingsStore.getState().agentSettings).toBe(hydrated.agentSettings)
  await actions.setAgentSecretSetting('cursor', 'sdkApiKey', '')
  expect(useSharedSettingsStore.getState().agentSettings).toEqual({ cursor: {} })
})

it("reports an error and doesn't install a plugin if the host can't save it", async () => {
  vi.spyOn(ports.settingsHost!, 'setSharedSettings').mockRejectedValueOnce(new Error('Disk full'))
  await expect(actions.installPlugin({ name: 'oven', manifest: {} })).rejects.toThrow('Disk full')
  expect(useSharedSettingsStore.getState().installedPlugins).toEqual({})
})

it("doesn't notify subscribers when nothing changes", () => {
  const listener = vi.fn()
  const stop = useSharedSettingsStore.subscribe(listener)
  actions.setAgentDisabled('grok', false)
  actions.setThreadDocksOrder([...hydrated.threadDocksOrder])
  stop()
  expect(listener).not.toHaveBeenCalled()
})

it('returns whether a model is a favourite after toggling it', () => {
  expect(actions.toggleFavoriteModelAnyMode('codex', 'm', 'gui')).toBe(true)
  expect(actions.toggleFavoriteModelAnyMode('codex', 'm', 'terminal')).toBe(false)
  expect(useSharedSettingsStore.getState().favoriteModels).toEqual([])
})

it('rejects a theme that is invalid or exceeds the limit', () => {
  expect(actions.upsertCustomTheme({ ...theme, label: ' ' })).toBe(false)
  const full = Array.from({ length: 100 }, (_, index) => ({ ...theme, id: `custom:${index}` }))
  actions.setCustomThemes(full)
  expect(actions.upsertCustomTheme(theme)).toBe(false)
  expect(actions.upsertCustomTheme({ ...theme, id: 'custom:5', label: 'Day' })).toBe(true)
  expect(useSharedSettingsStore.getState().customThemes[5]?.label).toBe('Day')
})

it('deletes all settings of a removed profile', () => {
  const kind = 'codex:work'
  actions.pushRecentModel(kind, 'm', 'gui', 'High', true)
  actions.setAgentSetting(kind, 'mode', 'x')
  actions.setHiddenModels({ [kind]: ['m'], codex: ['m'] })
  actions.setProviderOrder([kind, 'codex'])
  actions.removeAgentInstance('work')
  expect(useSharedSettingsStore.getState()).toMatchObject({
    agentInstances: {},
    recentModels: [],
    hiddenModels: { codex: ['m'] },
    providerOrder: ['codex'],
  })
  expect(useSharedSettingsStore.getState().agentSettings).not.toHaveProperty([kind])
})

it('counts how often a model is used, and records when a crew was last used', () => {
  const selection = { agentKind: 'codex', model: 'm' }
  actions.upsertCrew({
    id: 'a',
    name: 'Crew',
    lead: selection,
    roles: [{ id: 'r', label: 'Role', selection }],
    policy: 'crew-first',
  })
  actions.pushRecentModel('codex', 'm', 'gui')
  actions.pushRecentModel('codex', 'other', 'gui')
  actions.pushRecentModel('codex', 'm', 'gui', undefined, false, 'a')
  const { recentModels, agentSelectionUsage, crews } = useSharedSettingsStore.getState()
  expect(recentModels.map((pick) => pick.modelId)).toEqual(['m', 'other'])
  expect(agentSelectionUsage[0]).toMatchObject({ modelId: 'm', count: 2 })
  expect(crews[0]?.lastUsedAt).toBeGreaterThan(0)
  actions.setCrewLastUsedAt('a', null)
  expect(useSharedSettingsStore.getState().crews[0]).not.toHaveProperty('lastUsedAt')
})
