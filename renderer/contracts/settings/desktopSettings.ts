import * as z from 'zod'
import { keepAgentSecrets, withoutAgentSecrets } from './agentSecrets.ts'
import type { DesktopRole } from './setting.ts'
import { SETTINGS } from './settingsTable.ts'
import { SHARED_SETTINGS_KEYS, type SharedSettings, type SharedSettingsKey } from './sharedSettings.ts'

/* The part of a host's settings that paired clients read and change. */

type KeysOf<Role extends DesktopRole> = {
  [Key in SharedSettingsKey]: (typeof SETTINGS)[Key]['desktop'] extends Role ? Key : never
}[SharedSettingsKey]
type SchemaOf<Key extends SharedSettingsKey> = (typeof SETTINGS)[Key]['schema']

function keysOf<Role extends DesktopRole>(...roles: Role[]): KeysOf<Role>[] {
  return SHARED_SETTINGS_KEYS.filter((key) =>
    roles.some((role) => SETTINGS[key].desktop === role),
  ) as KeysOf<Role>[]
}

function schemasOf<Key extends SharedSettingsKey>(keys: readonly Key[]) {
  return Object.fromEntries(keys.map((key) => [key, SETTINGS[key].schema])) as {
    [K in Key]: SchemaOf<K>
  }
}

function optionalSchemasOf<Key extends SharedSettingsKey>(keys: readonly Key[]) {
  return Object.fromEntries(keys.map((key) => [key, SETTINGS[key].schema.optional()])) as {
    [K in Key]: z.ZodOptional<SchemaOf<K>>
  }
}

/**
 * The host uses this schema to remove credentials from the settings that it sends. The client uses it, too,
 * in case a host has sent some.
 */
const agentSettings = SETTINGS.agentSettings.schema.transform(withoutAgentSecrets)

export const DesktopSettingsSchema = z.object({
  ...schemasOf(keysOf('shared')),
  ...optionalSchemasOf(keysOf('optional', 'readOnly')),
  agentSettings,
  followUpBehavior: SETTINGS.followUpBehavior.schema.default('steer'),
})
export type DesktopSettings = z.infer<typeof DesktopSettingsSchema>

/**
 * A change to the settings of a paired host. Absent settings stay as they are, so this schema has no
 * defaults.
 */
export const DesktopSettingsPatchSchema = z.object({
  ...optionalSchemasOf(keysOf('shared', 'optional')),
  agentSettings: agentSettings.optional(),
})
export type DesktopSettingsPatch = z.infer<typeof DesktopSettingsPatchSchema>

/**
 * A change to a paired host's settings, as clients send it. `changedFrom` has the previous values, from which
 * the host can tell what this client has changed and what others have. Older hosts ignore it.
 */
export const DesktopSettingsWriteSchema = DesktopSettingsPatchSchema.extend({
  changedFrom: DesktopSettingsPatchSchema.optional(),
})

export const DESKTOP_SETTINGS_PATCH_KEYS = keysOf('shared', 'optional')

/** Older hosts lack these settings, so they are only sent to a host whose settings include them. */
export const DESKTOP_SETTINGS_KEYS_SENT_IF_PRESENT = keysOf('optional')

/** Returns the document that a host stores after a client has changed its settings. */
export function patchSharedSettings(settings: SharedSettings, patch: DesktopSettingsPatch): SharedSettings {
  return {
    ...settings,
    ...patch,
    agentSettings: patch.agentSettings
      ? keepAgentSecrets(patch.agentSettings, settings.agentSettings)
      : settings.agentSettings,
  }
}
