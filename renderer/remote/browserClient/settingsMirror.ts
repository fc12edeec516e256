import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import {
  DESKTOP_SETTINGS_KEYS_SENT_IF_PRESENT,
  DESKTOP_SETTINGS_PATCH_KEYS,
  type DesktopSettings,
  type DesktopSettingsPatch,
} from '../../contracts/settings/desktopSettings.ts'
import type { SharedSettings, SharedSettingsKey } from '../../contracts/settings/sharedSettings.ts'
import {
  applyDesktopSettingsPatch,
  readSharedSettings,
  useSharedSettingsStore,
} from '../../contracts/settings/sharedSettingsStore.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'

/*
 * Settings screens of a page in a browser work on the window's own store. Most of those settings are the bound host's:
 * its document is copied into the store when it is read, and what the user changes is sent to the host. Reads and changes
 * cross each other on the way, so both are numbered.
 */

type SettingsClient = Pick<RemoteHostClient, 'settings' | 'updateSettings'>
type Settings = Partial<SharedSettings>

/** Each client decides about them for itself. */
const OWN_KEYS: ReadonlySet<string> = new Set<SharedSettingsKey>(['newsLineEnabled', 'newsLineActivity'])
const sentIfPresent: ReadonlySet<string> = new Set(DESKTOP_SETTINGS_KEYS_SENT_IF_PRESENT)

/** The bound host's settings, as far as this window knows. */
let mirror: DesktopSettings | undefined
/** Raised when another host is bound: everything under way is then void. */
let resetGeneration = 0
let editsInFlight = 0
let pushSequence = 0
let readSequence = 0
let appliedReadSequence = 0

/** The window's settings when they were last in step with what was read or sent. */
let settled: Settings = readSharedSettings()
/** What the user changed while nobody knew the host's settings. */
let unsent: Settings = {}

useSharedSettingsStore.subscribe((state, previous) => {
  if (state.sharedSettingsHydrated && !previous.sharedSettingsHydrated) settled = readSharedSettings()
})

export const readDesktopSettingsGeneration = (): number => resetGeneration

export async function refreshDesktopSettings(
  client: SettingsClient,
  isCurrent: () => boolean = () => true,
): Promise<void> {
  const generation = resetGeneration
  const sequence = ++readSequence
  const settings = await client.settings()
  if (!isCurrent() || generation !== resetGeneration) return
  applyDesktopSettings(settings, sequence)
  if (Object.keys(unsent).length > 0 && mirror) pushDesktopSettingsDiff(client, readSharedSettings())
}

/** Ignored while a change is on its way: the answer to that one is newer. */
export function applyDesktopSettings(settings: DesktopSettings, sequence = ++readSequence): void {
  if (editsInFlight > 0 || sequence < appliedReadSequence) return
  appliedReadSequence = sequence
  mirror = settings
  applyLocally(settings, (key) => !(key in unsent))
}

/** Takes in a change that another screen made directly on the host. `generation` was read before it. */
export function mirrorDesktopSettingsEdit(
  settings: DesktopSettings,
  keys: readonly string[],
  generation: number,
): void {
  if (generation !== resetGeneration) return
  appliedReadSequence = ++readSequence
  if (!mirror) {
    mirror = settings
    return applyLocally(settings)
  }
  const changed = pick(settings, (key) => keys.includes(key))
  mirror = { ...mirror, ...changed }
  applyLocally(changed)
}

/** The host is bound anew, or none is. Changes that wait for one are not meant for another host. */
export function resetDesktopSettings({ isOtherHost = false }: { isOtherHost?: boolean } = {}): void {
  if (isOtherHost) unsent = {}
  mirror = undefined
  resetGeneration++
  pushSequence++
  editsInFlight = 0
}

/** Sends the host what differs from its own settings. Changes made before those are known follow later. */
export function pushDesktopSettingsDiff(client: SettingsClient | undefined, next: SharedSettings): void {
  const edited = pick(next, (key) => !isSameData(next[key], settled[key]))
  settled = next
  if (!client || !mirror) {
    unsent = { ...unsent, ...edited }
    return
  }
  unsent = {}
  const known: Settings = mirror
  const diff = pick(next, (key) => {
    if (!DESKTOP_SETTINGS_PATCH_KEYS.some((sent) => sent === key)) return false
    return !(sentIfPresent.has(key) && known[key] === undefined) && !isSameData(next[key], known[key])
  })
  if (Object.keys(diff).length === 0) return
  mirror = { ...mirror, ...diff }
  ignoreFailure(send(client, diff)) // Tells the user itself.
}

async function send(client: SettingsClient, diff: Settings): Promise<void> {
  const generation = resetGeneration
  const sequence = ++pushSequence
  editsInFlight++
  let hasFailed = false
  try {
    const settings = await client.updateSettings(diff as DesktopSettingsPatch)
    if (generation !== resetGeneration || sequence !== pushSequence) return
    appliedReadSequence = ++readSequence
    mirror = settings
  } catch {
    if (generation !== resetGeneration || sequence !== pushSequence) return
    mirror = undefined
    hasFailed = true
  } finally {
    if (generation === resetGeneration) editsInFlight--
  }
  if (!hasFailed) return
  // Brings the store back to what the host has. Until that works, the next change is kept and sent later.
  ignoreFailure(refreshDesktopSettings(client))
  const [{ toast }, { t }] = await Promise.all([
    import('../../frame/toast/toast.ts'),
    import('../../frame/text/t.ts'),
  ])
  toast.danger(t("The settings couldn't be saved on the host."))
}

function applyLocally(settings: Settings, isWanted: (key: SharedSettingsKey) => boolean = () => true): void {
  const patch = pick(settings, (key) => settings[key] !== undefined && !OWN_KEYS.has(key) && isWanted(key))
  if (Object.keys(patch).length === 0) return
  settled = { ...settled, ...patch }
  applyDesktopSettingsPatch(patch)
}

function pick(settings: Settings, isWanted: (key: SharedSettingsKey) => boolean): Settings {
  const keys = Object.keys(settings) as SharedSettingsKey[]
  return Object.fromEntries(keys.filter(isWanted).map((key) => [key, settings[key]]))
}
