import * as z from 'zod'
import { SETTINGS } from './settingsTable.ts'

export type SharedSettingsKey = keyof typeof SETTINGS

/** The keys of all settings, in the order of the document. */
export const SHARED_SETTINGS_KEYS = Object.keys(SETTINGS) as readonly SharedSettingsKey[]

type Shape = { [Key in SharedSettingsKey]: (typeof SETTINGS)[Key]['schema'] }

/** The settings document of one host. The host stores it, and all of its clients read and edit it. */
export const SharedSettingsSchema = z.object(
  Object.fromEntries(SHARED_SETTINGS_KEYS.map((key) => [key, SETTINGS[key].schema])) as Shape,
)
export type SharedSettings = z.infer<typeof SharedSettingsSchema>

/** The settings of a host that has stored none. Those without a default are absent. */
export const DEFAULT_SHARED_SETTINGS = Object.fromEntries(
  SHARED_SETTINGS_KEYS.filter((key) => SETTINGS[key].default !== undefined).map((key) => [
    key,
    SETTINGS[key].default,
  ]),
) as SharedSettings
