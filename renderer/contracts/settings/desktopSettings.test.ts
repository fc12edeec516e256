/*
 * Checks what paired clients can read and change in a host's settings. The schemas filter both
 * directions, and `patchSharedSettings` merges a filtered patch into the host's document.
 */
import { expect, it } from 'vitest'
import { DEFAULT_SHARED_SETTINGS } from './sharedSettings.ts'
import {
  DESKTOP_SETTINGS_PATCH_KEYS,
  DesktopSettingsPatchSchema,
  DesktopSettingsSchema,
  patchSharedSettings,
} from './desktopSettings.ts'

const settings = {
  ...DEFAULT_SHARED_SETTINGS,
  agentSettings: { cursor: { sdkApiKey: 'secret', runtime: 'sdk' }, grok: { sdkApiKey: 'other' } },
}

it('hides credentials from other machines, and keeps them when those machines change settings', () => {
  const seen = DesktopSettingsSchema.parse(settings)
  expect(JSON.stringify(seen)).not.toMatch(/secret|other/)
  const patch = DesktopSettingsPatchSchema.parse({
    agentSettings: { cursor: { runtime: 'acp', sdkApiKey: 'forged' } },
  })
  // The patch lacks `grok`, yet its entry has to survive, and the stored key has to win over the
  // sent one.
  expect(patchSharedSettings(settings, patch).agentSettings).toEqual({
    cursor: { runtime: 'acp', sdkApiKey: 'secret' },
    grok: { sdkApiKey: 'other' },
  })
})

it('ignores changes from other machines to settings that only this machine may change', () => {
  // The number changes with every setting that becomes "shared" or "optional" for clients.
  expect(DESKTOP_SETTINGS_PATCH_KEYS).toHaveLength(56)
  expect(DesktopSettingsPatchSchema.parse({ newsLineEnabled: false, themeMode: 'light' })).toEqual({})
})

it('reads the settings of a host with an older version', () => {
  // Parsing throws if any removed setting is required, which also covers `prCreateMode`.
  const { followUpBehavior: _1, crews: _2, usage: _3, prCreateMode: _4, ...older } = settings
  const seen = DesktopSettingsSchema.parse(older)
  expect(seen.followUpBehavior).toBe('steer')
  expect(seen).not.toHaveProperty('crews')
  expect(seen).not.toHaveProperty('usage')
})
