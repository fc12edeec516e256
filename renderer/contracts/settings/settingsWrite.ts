import { withoutAgentSecrets } from './agentSecrets.ts'
import { rebaseChange } from './rebaseChange.ts'
import { SETTINGS } from './settingsTable.ts'
import { SHARED_SETTINGS_KEYS, type SharedSettings } from './sharedSettings.ts'

/**
 * Changed settings, each with its complete value. For groups and lists, `changedFrom` has the value that the
 * writer knew before, so that the host can tell the writer's change from changes that others have made since.
 */
export type SettingsWrite<Settings = Partial<SharedSettings>> = Settings & { changedFrom?: Settings }

/**
 * Returns a change in the form in which the host gets it: with the previous values of groups and lists, but
 * without agents' credentials.
 */
export function settingsWrite<Settings extends Partial<SharedSettings>>(
  given: Settings,
  known: Partial<SharedSettings>,
): SettingsWrite<Settings> {
  const [change, before] = [withoutSecrets(given), withoutSecrets(known)]
  const composed = SHARED_SETTINGS_KEYS.filter(
    (key) => typeof change[key] === 'object' && typeof before[key] === 'object',
  )
  if (composed.length === 0) return change
  return { ...change, changedFrom: Object.fromEntries(composed.map((key) => [key, before[key]])) as Settings }
}

/**
 * Merges a client's change with the `stored` settings, which others may have changed since that client read
 * them. Returns the change to store.
 */
export function rebaseWrite<Settings extends Partial<SharedSettings>>(
  { changedFrom, ...write }: SettingsWrite<Settings>,
  stored: Partial<SharedSettings>,
): Partial<SharedSettings> {
  const change: Partial<Record<keyof SharedSettings, unknown>> = write
  for (const key of SHARED_SETTINGS_KEYS) {
    if (!changedFrom?.[key] || change[key] === undefined) continue
    const rebased = rebaseChange(change[key], changedFrom[key], stored[key])
    // If the merged value is invalid, keep the client's own value. For example, two writers may each have
    // added the last entry that fits.
    if (SETTINGS[key].schema.safeParse(rebased).success) change[key] = rebased
  }
  return change as Partial<SharedSettings>
}

function withoutSecrets<Settings extends Partial<SharedSettings>>(settings: Settings): Settings {
  if (!settings.agentSettings) return settings
  return { ...settings, agentSettings: withoutAgentSecrets(settings.agentSettings) }
}
