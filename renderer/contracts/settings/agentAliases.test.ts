/*
 * Checks that parsing shared settings moves everything stored under a former agent kind to the
 * current kind, and converts old model ids on the way. One test fills the places that can name an
 * agent and searches the parsed result for leftovers. The others pin down which side wins when
 * settings exist under both kinds, and when an ambiguous model id is converted.
 */
import { expect, it } from 'vitest'
import { foldAntigravityModel } from './antigravityAlias.ts'
import { parseSharedSettings, parseSharedSettingsWithFlags } from './parseSharedSettings.ts'

const GENERIC = 'acp-generic:antigravity-acp'
/**
 * The plugin version is the one field that varies, so that a test can tell which of several
 * entries survived a merge.
 */
const hooks = (pluginVersion: string) => ({
  agentBinaryVersion: '1',
  pluginVersion,
  protocolVersion: 1,
  platform: 'linux',
  verifiedAt: '',
  supportsL1: true,
})

/** Settings that name an agent in every place where one can be named. */
function settingsFullOf(agentKind: string, model: string) {
  // Shared by the lead, the role and its fallback, so a migration that skips one of them leaves
  // the old kind in the result.
  const selection = { agentKind, model }
  const pick = { agentKind, modelId: model, presentationMode: 'gui' }
  const usage = { agentKind, modelId: model, count: 1, lastUsedAt: 1 }
  const crews = [
    {
      id: 'crew',
      name: 'Crew',
      lead: selection,
      roles: [{ id: 'r', label: 'Role', selection, fallbacks: [selection] }],
      policy: 'crew-only',
    },
  ]
  // Used twice below, at the top level and in the settings of a machine, because both can hold
  // these maps.
  const lists = { hiddenModels: { [agentKind]: [model] }, agentSettings: { [agentKind]: { mode: 'x' } } }
  // The hook entries have versions 1 and 2, so the test can see that the part after the colon
  // survives: the `:wsl` entry must end up under the new kind with version 2.
  return {
    ...lists,
    providerConfigs: { [agentKind]: { model } },
    providerModelPreferences: { [agentKind]: { [model]: { fast: true } } },
    lastPresentationModeByAgent: { [agentKind]: 'gui' },
    crossagentHiddenModels: { [agentKind]: [model] },
    crossagentPausedProviders: [agentKind],
    disabledAgents: [agentKind],
    providerOrder: ['claude', agentKind],
    favoriteModels: [pick],
    recentModels: [pick],
    agentSelectionUsage: [usage],
    crossagentSelectionUsage: [usage],
    crossagentRoutingOverrides: [
      { tags: ['ui'], agentKind, modelId: model, fallbacks: [{ agentKind }], updatedAt: 1 },
    ],
    crews,
    wslCrews: { Debian: crews },
    agentHookSupport: { [agentKind]: hooks('1'), [`${agentKind}:wsl`]: hooks('2') },
    titleGenProvider: agentKind,
    titleGenModel: model,
    machineSettings: { local: { ...lists, providerOrder: [agentKind], disabledAgents: [agentKind] } },
  }
}

// The first agent changes its kind and its model id, the second just its kind.
it.each([
  [GENERIC, 'gemini-3.5-flash-low', 'antigravity', 'gemini-3.5-flash'],
  ['opencode2', 'big-pickle', 'opencode', 'big-pickle'],
])('replaces the former agent %s everywhere in the settings', (oldKind, oldModel, kind, model) => {
  const { settings, acpAliasMigrated } = parseSharedSettingsWithFlags(settingsFullOf(oldKind, oldModel))
  const text = JSON.stringify(settings)
  // There is no closing quote in the search text, so it also finds keys with a suffix, such as the
  // old kind followed by `:wsl`.
  expect(text).not.toContain(`"${oldKind}`)
  // Skipped for `big-pickle`, which keeps its id and so has to be in the result.
  if (model !== oldModel) expect(text).not.toContain(oldModel)
  expect(settings).toMatchObject({
    providerConfigs: { [kind]: { model } },
    hiddenModels: { [kind]: [model] },
    favoriteModels: [{ agentKind: kind, modelId: model }],
    wslCrews: { Debian: [{ lead: { agentKind: kind, model } }] },
    titleGenProvider: kind,
    titleGenModel: model,
    agentHookSupport: { [`${kind}:wsl`]: { pluginVersion: '2' } },
  })
  // The flag reports the Antigravity migration alone, so it stays false for the OpenCode one.
  expect(acpAliasMigrated).toBe(oldKind === GENERIC)
  // Parsing migrated settings again must change nothing, since stored settings pass through the
  // same parser.
  expect(parseSharedSettingsWithFlags(settings)).toEqual({ settings, acpAliasMigrated: false })
})

// `constructor` is a property that plain objects inherit, so a careless lookup in the model table
// would find something for it. The empty effort must be left out of the result.
it('converts old Antigravity model ids to a model and its effort, and keeps unknown ids', () => {
  const converted = { model: 'gemini-3.5-flash', effort: 'High' }
  expect(foldAntigravityModel('gemini-3-flash-agent', '', false)).toEqual(converted)
  expect(foldAntigravityModel('constructor', '', true)).toEqual({ model: 'constructor' })
})

// For the former agent, the effort encoded in the id (Medium) replaces the given one (Low). For
// the current agent, both values stay as they are.
it('converts an old id that now means another model only in settings of the former agent', () => {
  const model = 'gemini-3.5-flash-low'
  const converted = { model: 'gemini-3.5-flash', effort: 'Medium' }
  expect(foldAntigravityModel(model, 'Low', true)).toEqual(converted)
  expect(foldAntigravityModel(model, 'Low', false)).toEqual({ model, effort: 'Low' })
})

it('keeps the former generic Antigravity agent disabled, but not the current one', () => {
  const settings = parseSharedSettings({
    disabledAgents: [GENERIC],
    agentInstances: { 'antigravity-acp': { id: 'antigravity-acp', driver: GENERIC } },
  })
  // The former kind leaves the list without being renamed, so the current agent stays enabled. The
  // user's choice lives on in the disabled profile and the opt-out from automatic installation.
  expect(settings).toMatchObject({
    disabledAgents: [],
    acpRegistryAutoInstallOptOuts: ['antigravity-acp'],
    agentInstances: { 'antigravity-acp': { enabled: false } },
  })
})

it("prefers the current Antigravity agent's settings to the former one's, and converts old model ids", () => {
  // The ambiguous id is listed under the current kind here, so it has to stay, whereas
  // `gemini-pro-agent` is converted under either kind.
  const settings = parseSharedSettings({
    hiddenModels: { antigravity: ['gemini-3.5-flash-low', 'gemini-pro-agent'] },
    providerConfigs: { [GENERIC]: { model: 'a', fast: true }, antigravity: { model: 'gemini-pro-agent' } },
    providerModelPreferences: {
      antigravity: { 'gemini-pro-agent': { fast: true }, 'gemini-3.1-pro': { fast: false } },
    },
    favoriteModels: [{ agentKind: 'antigravity', modelId: 'gemini-3-flash-agent', presentationMode: 'gui' }],
    agentHookSupport: { [GENERIC]: hooks('old'), antigravity: hooks('new') },
  })
  // The config is merged member by member: the model comes from the current agent, and `fast` from
  // the former one, because the current config lacks it.
  expect(settings).toMatchObject({
    hiddenModels: { antigravity: ['gemini-3.5-flash-low', 'gemini-3.1-pro'] },
    providerConfigs: { antigravity: { model: 'gemini-3.1-pro', effort: 'High', fast: true } },
    providerModelPreferences: { antigravity: { 'gemini-3.1-pro': { effort: 'High' } } },
    favoriteModels: [{ modelId: 'gemini-3.5-flash', effort: 'High' }],
    agentHookSupport: { antigravity: { pluginVersion: 'new' } },
  })
})

it('merges the settings of two former OpenCode agents, and prefers those of opencode2', () => {
  const pick = { modelId: 'm', presentationMode: 'gui' }
  const settings = parseSharedSettings({
    providerOrder: ['opencode', 'claude', 'opencode2'],
    disabledAgents: ['opencode'],
    providerConfigs: { opencode: { model: 'old' }, opencode2: { model: 'new' } },
    hiddenModels: { opencode: ['a'], opencode2: ['b', 'a'] },
    agentHookSupport: { opencode: hooks('old'), opencode2: hooks('new') },
    favoriteModels: [
      { ...pick, agentKind: 'opencode2', lastUsedAt: 1 },
      { ...pick, agentKind: 'claude' },
      { ...pick, agentKind: 'opencode', lastUsedAt: 5 },
    ],
  })
  // The agent keeps the place of `opencode2` in the order, and is not disabled, because
  // `opencode2` wasn't. Hidden models are united without duplicates. The two equal favorites
  // become one, in the first one's place but with the later `lastUsedAt`.
  expect(settings).toMatchObject({
    providerOrder: ['claude', 'opencode'],
    disabledAgents: [],
    providerConfigs: { opencode: { model: 'new' } },
    hiddenModels: { opencode: ['a', 'b'] },
    agentHookSupport: { opencode: { pluginVersion: 'new' } },
    favoriteModels: [{ agentKind: 'opencode', lastUsedAt: 5 }, { agentKind: 'claude' }],
  })
})
