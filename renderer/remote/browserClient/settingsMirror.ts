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
import { settleFailure, tellFailure } from '../../frame/toast/subjectFailure.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'

/*
 * Settings screens of a page in a browser work on the window's own store. Most of those settings are the bound host's:
 * its document is copied into the store when it is read, and what the user changes is sent to the host, one change
 * after the other. Reads and changes cross each other on the way, so reads are numbered.
 */

type SettingsClient = Pick<RemoteHostClient, 'settings' | 'updateSettings'>
type Settings = Partial<SharedSettings>

/** Each client decides about them for itself. */
const OWN_KEYS: ReadonlySet<string> = new Set<SharedSettingsKey>(['newsLineEnabled', 'newsLineActivity'])
const sentIfPresent: ReadonlySet<string> = new Set(DESKTOP_SETTINGS_KEYS_SENT_IF_PRESENT)

const FIRST_RETRY_MS = 1000
const LONGEST_RETRY_MS = 30_000

/** The bound host's settings, as far as this window knows. */
let mirror: DesktopSettings | undefined
/** The same as they were when they were last known: what the user has changed since builds on them. */
let lastMirror: Settings = {}
/** Raised when another host is bound: everything under way is then void. */
let resetGeneration = 0
let readSequence = 0
let appliedReadSequence = 0

/** What the user changed since the last change was sent, or while nobody knew the host's settings. */
let unsent: Settings = {}
/** What is on its way to the host. */
let sending: Settings | undefined

/**
 * The tabs of a browser share one copy of what is no host's business, and each writes it whole: without the changes of
 * the others it would undo them with its own next one.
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
  ignoreFailure(sendChanges(client)) // Tells the user itself.
}

/** Ignored while a change is on its way: the answer to that one is newer. */
export function applyDesktopSettings(settings: DesktopSettings, sequence = ++readSequence): void {
  if (sending || sequence < appliedReadSequence) return
  appliedReadSequence = sequence
  rebaseUnsent(lastMirror, settings)
  mirror = lastMirror = settings
  applyLocally(settings)
}

/** What the user changed since builds on `before`, and so would take back what others have changed. */
function rebaseUnsent(before: Settings, theirs: Settings): void {
  unsent = Object.fromEntries(
    Object.entries(unsent).map(([key, mine]) => {
      const name = key as SharedSettingsKey
      return [key, rebaseChange(mine, before[name], theirs[name])]
    }),
  )
}

/** Takes in a change that another screen made directly on the host. `generation` was read before it. */
export function mirrorDesktopSettingsEdit(
  settings: DesktopSettings,
  keys: readonly string[],
  generation: number,
): void {
  if (generation !== resetGeneration) return
  unsent = pick(unsent, (key) => !keys.includes(key))
  takeIn(mirror ? pick(settings, (key) => keys.includes(key)) : settings)
}

/** The host is bound anew, or none is. What it has not confirmed is sent again, but never to another host. */
export function resetDesktopSettings({ isOtherHost = false }: { isOtherHost?: boolean } = {}): void {
  unsent = isOtherHost ? {} : { ...sending, ...unsent }
  if (isOtherHost) lastMirror = {}
  sending = undefined
  mirror = undefined
  resetGeneration++
}

const SAVING = 'host-settings'

/** Sends the host what the user changed. Changes made before its settings are known follow later. */
export function pushDesktopSettings(
  client: SettingsClient | undefined,
  { changedFrom: _mirrored, ...change }: SettingsWrite,
): void {
  unsent = { ...unsent, ...change }
  // Each tells the user itself when the host refuses.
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
      settleFailure(SAVING)
      sending = undefined
      rebaseUnsent({ ...known, ...changes }, settings)
      // The answer may be older than a change that was taken in meanwhile.
      takeIn(sequence === appliedReadSequence ? settings : pick(settings, (key) => key in changes))
    } catch {
      if (generation !== resetGeneration) return
      sending = undefined
      mirror = undefined
      tellFailure(SAVING, t("The settings couldn't be saved on the host."))
      void returnToHostSettings(client)
    }
  }
}

/**
 * Or the store would go on showing a change that the host never got. Until it works, the next change is kept and sent
 * later.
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

/** Newer than every read under way. All of the host's settings, unless they are known already. */
function takeIn(settings: Settings): void {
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
