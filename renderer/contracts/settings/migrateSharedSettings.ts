import { isRecord } from '../helpers/isRecord.ts'
import { normalizeThreadDocksOrder } from './threadDocksOrder.ts'
import { migrateAntigravityAcpAlias } from './antigravityAlias.ts'
import { normalizeDisabledBuiltInMcpServers, normalizeDisabledBuiltInMcpTools } from './builtInMcpSwitches.ts'
import { migrateOpencodeAlias } from './opencodeAlias.ts'
import { migrateRenamedModelIds } from './renamedModelIds.ts'
import { normalizePrivacy } from './settingsGroups.ts'
import { SETTINGS } from './settingsTable.ts'
import { DEFAULT_SHARED_SETTINGS, type SharedSettings } from './sharedSettings.ts'
import { completeSidebarShortcutOrder } from './sidebarShortcuts.ts'

export interface MigratedSettings {
  settings: SharedSettings
  /** Whether the document was written while Antigravity still ran as a generic agent. */
  acpAliasMigrated: boolean
}

type StoredObject = Readonly<Record<string, unknown>>

/**
 * Converts what older versions stored to the current form. Runs on every read and stores no version, so each
 * step must leave an up-to-date document unchanged. `stored` also contains keys of settings that no longer
 * exist.
 */
export function migrateSharedSettings(settings: SharedSettings, stored: StoredObject): MigratedSettings {
  const current = {
    ...settings,
    privacy: normalizePrivacy(settings.privacy),
    sidebarShortcutOrder: completeSidebarShortcutOrder(settings.sidebarShortcutOrder),
    threadDocksOrder: normalizeThreadDocksOrder(settings.threadDocksOrder),
    disabledBuiltInMcpServers: normalizeDisabledBuiltInMcpServers(settings.disabledBuiltInMcpServers),
    disabledBuiltInMcpTools: normalizeDisabledBuiltInMcpTools(settings.disabledBuiltInMcpTools),
    prAutomationDefault: migratePrAutomation(settings, stored),
    preventSleepWhen: migratePreventSleepSetting(settings, stored),
    usage: { ...settings.usage, disabledProviders: storedDisabledProviders(stored) },
    enabledMcpServers: { ...DEFAULT_SHARED_SETTINGS.enabledMcpServers, ...settings.enabledMcpServers },
  }
  const { settings: migrated, acpAliasMigrated } = migrateAntigravityAcpAlias(migrateRenamedModelIds(current))
  return { settings: migrateOpencodeAlias(migrated), acpAliasMigrated }
}

const isValid = (key: 'prAutomationDefault' | 'preventSleepWhen', stored: StoredObject) =>
  SETTINGS[key].schema.safeParse(stored[key]).success

/**
 * Returns how much the host may do for a pull request by itself. Older versions stored two switches instead
 * of this level.
 */
function migratePrAutomation(
  settings: SharedSettings,
  stored: StoredObject,
): SharedSettings['prAutomationDefault'] {
  if (isValid('prAutomationDefault', stored)) return settings.prAutomationDefault
  if (stored.prAutoMergeDefault === true) return 'merge'
  return stored.prWatchDefault === true ? 'fix' : 'off'
}

/**
 * Returns when to keep the machine awake. Older versions stored a single choice instead of a list, and before
 * that two switches.
 */
export function migratePreventSleepSetting(
  settings: SharedSettings,
  stored: StoredObject,
): SharedSettings['preventSleepWhen'] {
  if (isValid('preventSleepWhen', stored)) return settings.preventSleepWhen
  if (stored.preventSleep === 'while-working') return ['working']
  if (stored.preventSleep === 'while-remote-access') return ['working', 'remote-access']
  if (stored.preventSleep === 'always') return ['always']
  if ('preventSleepWhileWorking' in stored || 'remoteAccessPreventSleep' in stored) {
    return stored.remoteAccessPreventSleep === true ? ['working', 'remote-access'] : ['working']
  }
  return settings.preventSleepWhen
}

/** Older versions couldn't disable usage meters, so a document without the list has all of them enabled. */
function storedDisabledProviders(stored: StoredObject): string[] {
  const disabled = isRecord(stored.usage) ? stored.usage.disabledProviders : undefined
  return Array.isArray(disabled) && disabled.every((id) => typeof id === 'string') ? disabled : []
}
