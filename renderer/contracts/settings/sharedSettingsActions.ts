import type { PresentationMode } from '../records/threads/threadConfig.ts'
import { SECRET_MASK } from './agentSecrets.ts'
import { agentChanges } from './changes/agentChanges.ts'
import { extensionChanges, type InstallablePlugin, installPluginChange } from './changes/extensionChanges.ts'
import { modelChanges, toggleFavoriteInAnyMode } from './changes/modelChanges.ts'
import { windowChanges } from './changes/windowChanges.ts'
import { withoutKey } from './collections.ts'
import { withCustomTheme, type CustomTheme } from './customTheme.ts'
import type { DesktopSettingsPatch } from './desktopSettings.ts'
import type { SettingsHost } from './ports.ts'
import { withoutPlugin } from './installedPlugins.ts'
import { normalizePrivacy, type PrivacySettings } from './settingsGroups.ts'
import type { SettingsSync } from './settingsSync.ts'
import { SHARED_SETTINGS_KEYS, type SharedSettings, type SharedSettingsKey } from './sharedSettings.ts'

/**
 * A setter for each setting, such as `setThemeMode(mode)`. If `changes` has a function with the same name,
 * that function is used instead.
 */
type PlainSetters = {
  [Key in SharedSettingsKey as `set${Capitalize<Key>}`]: (value: SharedSettings[Key]) => void
}

const changes = { ...agentChanges, ...modelChanges, ...extensionChanges, ...windowChanges }

/**
 * The functions in `changes`, as actions of the store. Callers leave out the `settings` argument, because the
 * store adds it.
 */
type ChangeActions = {
  [Name in keyof typeof changes]: (typeof changes)[Name] extends (
    settings: SharedSettings,
    ...args: infer Args
  ) => unknown
    ? (...args: Args) => void
    : never
}

type Group = 'audio' | 'browser' | 'hostResourceAdmission' | 'privacy' | 'usage'
type GroupSetter<Name extends Group> = <Member extends keyof SharedSettings[Name]>(
  member: Member,
  value: SharedSettings[Name][Member],
) => void

interface OtherActions {
  /**
   * Changes several settings at once. For settings pages that can edit either this host or a paired one, and
   * use the same function for both.
   */
  patchSettings: (patch: DesktopSettingsPatch) => void
  setAudioSetting: GroupSetter<'audio'>
  setBrowserSetting: GroupSetter<'browser'>
  setHostResourceLimit: GroupSetter<'hostResourceAdmission'>
  setPrivacySetting: GroupSetter<'privacy'>
  setUsageSetting: GroupSetter<'usage'>
  /**
   * Stores a credential of an agent, or deletes it if `value` is empty. Rejects with the host's error, in
   * which case nothing has changed.
   */
  setAgentSecretSetting: (agentKind: string, key: string, value: string) => Promise<void>
  /** Returns whether the model is a favourite now. */
  toggleFavoriteModelAnyMode: (agentKind: string, modelId: string, mode: PresentationMode) => boolean
  /** Returns whether the theme was stored. It isn't if it is invalid or if there are too many themes. */
  upsertCustomTheme: (theme: CustomTheme) => boolean
  /** Rejects if the host refuses, in which case nothing has changed. */
  installPlugin: (plugin: InstallablePlugin) => Promise<void>
}

export type SharedSettingsActions = Omit<PlainSetters, keyof ChangeActions> & ChangeActions & OtherActions

export function createSharedSettingsActions(
  sync: SettingsSync,
  readSettings: () => SharedSettings,
  readHost: () => SettingsHost | undefined,
): SharedSettingsActions {
  const groupSetter =
    <Name extends Group>(group: Name): GroupSetter<Name> =>
    (member, value) =>
      sync.change((settings) => ({ [group]: { ...settings[group], [member]: value } }))

  const otherActions: OtherActions = {
    setAudioSetting: groupSetter('audio'),
    setBrowserSetting: groupSetter('browser'),
    patchSettings: (patch) => sync.change(() => patch as Partial<SharedSettings>),
    setHostResourceLimit: groupSetter('hostResourceAdmission'),
    setPrivacySetting: (member: keyof PrivacySettings, value: boolean) =>
      sync.change((settings) => ({ privacy: normalizePrivacy({ ...settings.privacy, [member]: value }) })),
    setUsageSetting: groupSetter('usage'),

    async setAgentSecretSetting(agentKind, key, value) {
      const host = readHost()
      if (!host) throw new Error('This window has no host that could keep the key.')
      await host.setAgentSecretSetting({ agentKind, key, value })
      const { agentSettings } = readSettings()
      const others = withoutKey(agentSettings[agentKind] ?? {}, key)
      sync.applyHostValues({
        agentSettings: { ...agentSettings, [agentKind]: value ? { ...others, [key]: SECRET_MASK } : others },
      })
    },

    toggleFavoriteModelAnyMode(agentKind, modelId, mode) {
      const toggle = (settings: SharedSettings) =>
        toggleFavoriteInAnyMode(settings.favoriteModels, agentKind, modelId, mode)
      const { isFavorite } = toggle(readSettings())
      sync.change((settings) => ({ favoriteModels: toggle(settings).favoriteModels }))
      return isFavorite
    },

    upsertCustomTheme(theme) {
      const add = (settings: SharedSettings) => withCustomTheme(settings.customThemes, theme)
      const hasRoom = add(readSettings()) !== undefined
      sync.change((settings) => ({ customThemes: add(settings) ?? settings.customThemes }))
      return hasRoom
    },

    async installPlugin(plugin) {
      const { [plugin.name]: before } = readSettings().installedPlugins
      sync.change((settings) => installPluginChange(settings, plugin))
      try {
        await sync.flush({ requireSuccess: true })
      } catch (error) {
        sync.change(({ installedPlugins }) => ({
          installedPlugins: before
            ? { ...installedPlugins, [plugin.name]: before }
            : withoutPlugin(installedPlugins, plugin.name),
        }))
        throw error
      }
    },
  }

  return { ...plainSetters(sync), ...changeActions(sync), ...otherActions }
}

function plainSetters(sync: SettingsSync): PlainSetters {
  const setters = SHARED_SETTINGS_KEYS.map((key) => [
    `set${key.charAt(0).toUpperCase()}${key.slice(1)}`,
    (value: unknown) => sync.change(() => ({ [key]: value })),
  ])
  return Object.fromEntries(setters) as PlainSetters
}

function changeActions(sync: SettingsSync): ChangeActions {
  type Change = (settings: SharedSettings, ...args: unknown[]) => Partial<SharedSettings>
  const actions = Object.entries(changes as unknown as Record<string, Change>).map(([name, change]) => [
    name,
    (...args: unknown[]) => sync.change((settings) => change(settings, ...args)),
  ])
  return Object.fromEntries(actions) as ChangeActions
}
