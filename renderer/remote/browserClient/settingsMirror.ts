import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import {
  DESKTOP_SETTINGS_KEYS_SENT_IF_PRESENT,
  DESKTOP_SETTINGS_PATCH_KEYS,
  type DesktopSettings,
  type DesktopSettingsPatch,
} from '../../contracts/settings/desktopSettings.ts'
import { parseSharedSettings } from '../../contracts/settings/parseSharedSettings.ts'
import {
  readSettingsCopy,
  SETTINGS_COPY_KEY,
  SETTINGS_NOT_COPIED,
} from '../../contracts/settings/settingsCopy.ts'
import { rebaseChange } from '../../contracts/settings/rebaseChange.ts'
import { SETTINGS } from '../../contracts/settings/settingsTable.ts'
import { settingsWrite, type SettingsWrite } from '../../contracts/settings/settingsWrite.ts'
import type { SharedSettings, SharedSettingsKey } from '../../contracts/settings/sharedSettings.ts'
import { applyDesktopSettingsPatch } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { clearSubjectFailure, showSubjectFailure } from '../../frame/toast/subjectFailure.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'

/*
 * The settings views in a browser edit the window's own store, though most settings belong to the page's
 * host. The host's settings are copied into the store whenever they are read, and the user's changes are sent
 * to the host one after another. Reads are numbered, because the answer to an old read may arrive after the
 * answer to a later change.
 */

type SettingsClient = Pick<RemoteHostClient, 'settings' | 'updateSettings'>
type Settings = Partial<SharedSettings>

/** Settings that each client has for itself. */
const OWN_KEYS: ReadonlySet<string> = new Set<SharedSettingsKey>(['newsLineEnabled', 'newsLineActivity'])
const sentIfPresent: ReadonlySet<string> = new Set(DESKTOP_SETTINGS_KEYS_SENT_IF_PRESENT)

const FIRST_RETRY_MS = 1000
const LONGEST_RETRY_MS = 30_000

/** The settings of the page's host. Undefined while they aren't known. */
let mirror: DesktopSettings | undefined
/**
 * The host's last known settings. After a failure, `mirror` is undefined, but these are kept, because the
 * user's unsent changes are based on them.
 */
let lastMirror: Settings = {}
/**
 * Incremented when the page switches to another host or client, which makes the answers to running requests
 * obsolete.
 */
let resetGeneration = 0
let readSequence = 0
let appliedReadSequence = 0

/** The user's changes that were not sent to the host yet. */
let unsent: Settings = {}
/** The changed settings that are currently being sent to the host. */
let sending: Settings | undefined

/**
 * Applies settings that another tab has changed. All tabs share one copy of the settings that don't concern a
 * host, and each tab writes it as a whole, so it would otherwise revert the others' changes.
 */
export function followSettingsOfOtherTabs(): void {
  const isOwn = (key: SharedSettingsKey) => OWN_KEYS.has(key) || SETTINGS[key].desktop === undefined
  const notCopied: readonly string[] = SETTINGS_NOT_COPIED
  window.addEventListener('storage', ({ key: storageKey }) => {
    if (storageKey !== SETTINGS_COPY_KEY) return
    const copy = parseSharedSettings(readSettingsCopy())
    applyDesktopSettingsPatch(pick(copy, (key) => isOwn(key) && !notCopied.includes(key)))
  })
}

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
  ignoreFailure(sendChanges(client)) // Shows errors itself.
}

/**
 * Applies settings that were read from the host. Ignored while a change is being sent, since the answer to
 * that will be newer.
 */
export function applyDesktopSettings(settings: DesktopSettings, sequence = ++readSequence): void {
  if (sending || sequence < appliedReadSequence) return
  appliedReadSequence = sequence
  rebaseUnsent(lastMirror, settings)
  mirror = lastMirror = settings
  applyLocally(settings)
}

/**
 * Rebases the user's unsent changes from `before` onto the host's new settings. Otherwise they would revert
 * what others have changed.
 */
function rebaseUnsent(before: Settings, theirs: Settings): void {
  unsent = Object.fromEntries(
    Object.entries(unsent).map(([key, mine]) => {
      const name = key as SharedSettingsKey
      return [key, rebaseChange(mine, before[name], theirs[name])]
    }),
  )
}

/**
 * Applies a change that another view has made directly on the host. Pass the `generation` from before the
 * change, so that the result is ignored if the page has switched to another host in the meantime.
 */
export function mirrorDesktopSettingsEdit(
  settings: DesktopSettings,
  keys: readonly string[],
  generation: number,
): void {
  if (generation !== resetGeneration) return
  unsent = pick(unsent, (key) => !keys.includes(key))
  applyHostSettings(mirror ? pick(settings, (key) => keys.includes(key)) : settings)
}

/**
 * Forgets the host's settings. Call when the page switches to another host or client. Unconfirmed changes are
 * sent again, but never to another host.
 */
export function resetDesktopSettings({ isOtherHost = false }: { isOtherHost?: boolean } = {}): void {
  unsent = isOtherHost ? {} : { ...sending, ...unsent }
  if (isOtherHost) lastMirror = {}
  sending = undefined
  mirror = undefined
  resetGeneration++
}

const SAVING = 'host-settings'

/** Sends the user's changes to the host. If its settings aren't known yet, the changes are sent later. */
export function pushDesktopSettings(
  client: SettingsClient | undefined,
  { changedFrom: _mirrored, ...change }: SettingsWrite,
): void {
  unsent = { ...unsent, ...change }
  // `sendChanges` itself shows an error if the host refuses the change. If the settings can't be read, the
  // change is sent later.
  if (client) ignoreFailure(mirror ? sendChanges(client) : refreshDesktopSettings(client))
}

async function sendChanges(client: SettingsClient): Promise<void> {
  const generation = resetGeneration
  while (mirror && !sending) {
    const known: Settings = mirror
    const changes = pick(unsent, (key) => {
      if (!DESKTOP_SETTINGS_PATCH_KEYS.some((sent) => sent === key)) return false
      return !(sentIfPresent.has(key) && known[key] === undefined) && !isSameData(unsent[key], known[key])
    })
    unsent = {}
    if (Object.keys(changes).length === 0) return
    sending = changes
    const sequence = appliedReadSequence
    try {
      const settings = await client.updateSettings(settingsWrite(changes as DesktopSettingsPatch, known))
      if (generation !== resetGeneration) return
      clearSubjectFailure(SAVING)
      sending = undefined
      rebaseUnsent({ ...known, ...changes }, settings)
      // If another change was applied while this one was being sent, the host's answer may be outdated. So
      // only take over the settings that were sent.
      applyHostSettings(sequence === appliedReadSequence ? settings : pick(settings, (key) => key in changes))
    } catch {
      if (generation !== resetGeneration) return
      sending = undefined
      mirror = undefined
      showSubjectFailure(SAVING, t("The settings couldn't be saved on the host."))
      void returnToHostSettings(client)
    }
  }
}

/**
 * Reads the host's settings until that succeeds, to replace a change that this window still shows although it
 * couldn't be saved on the host. Changes that the user makes until then are sent afterwards.
 */
async function returnToHostSettings(client: SettingsClient): Promise<void> {
  const generation = resetGeneration
  for (let pauseMs = FIRST_RETRY_MS; !mirror && generation === resetGeneration; pauseMs *= 2) {
    const isRead = await refreshDesktopSettings(client).then(
      () => true,
      () => false,
    )
    if (isRead) return
    await new Promise((resolve) => setTimeout(resolve, Math.min(pauseMs, LONGEST_RETRY_MS)))
  }
}

/**
 * Applies settings from the host, and makes all reads that are still in progress obsolete. If the host's
 * settings aren't loaded yet (`mirror` is undefined), `settings` must be complete.
 */
function applyHostSettings(settings: Settings): void {
  appliedReadSequence = ++readSequence
  mirror = { ...mirror, ...settings } as DesktopSettings
  lastMirror = mirror
  applyLocally(settings)
}

function applyLocally(settings: Settings): void {
  applyDesktopSettingsPatch(
    pick(settings, (key) => settings[key] !== undefined && !OWN_KEYS.has(key) && !(key in unsent)),
  )
}

function pick(settings: Settings, isWanted: (key: SharedSettingsKey) => boolean): Settings {
  const keys = Object.keys(settings) as SharedSettingsKey[]
  return Object.fromEntries(keys.filter(isWanted).map((key) => [key, settings[key]]))
}
