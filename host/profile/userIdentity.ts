/*
 * Reads and saves the user's identity, and describes this machine. A saved identity replaces the
 * default as a whole; the default is derived from the account at each read and isn't stored.
 */
import { hostname, userInfo } from 'node:os'
import type { ProfileDevice, ProfileIdentity } from '../../renderer/contracts/records/usage/profile.ts'
import type { Store } from '../store/openStore.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'

const IDENTITY = 'profile-identity'
const DEFAULT_COLOR = 'oklch(0.62 0.11 245)'

/** Until the user chooses a name, returns that of their account on this machine. */
export function readIdentity(store: Store): ProfileIdentity {
  const saved = readHostValue<ProfileIdentity>(store, IDENTITY)
  if (saved) return saved
  const name = accountName().slice(0, 80)
  // A name such as `Sam.Lee-1` becomes `samlee1`. If it has no Latin letters or digits, the handle
  // is empty.
  const handle = name.toLowerCase().replace(/[^a-z0-9]/g, '')
  return { name, handle: handle.slice(0, 40), avatarColor: DEFAULT_COLOR }
}

function accountName(): string {
  try {
    return userInfo().username
  } catch {
    // The account has no name, as in some containers.
    return 'me'
  }
}

export const saveIdentity = (store: Store, identity: ProfileIdentity): void =>
  writeHostValue(store, IDENTITY, identity)

export function describeDevice(store: Store): ProfileDevice {
  // Without any prompts, `max` still returns a row, with null in it, and `lastActiveAt` is left
  // out.
  const last = store
    .prepare("SELECT max(at) AS at FROM usage_events WHERE kind = 'prompt'")
    .get<{ at: number | null }>()
  return {
    id: readHostValue<string>(store, 'id') ?? '',
    label: hostname() || 'This machine',
    platform: process.platform,
    isCurrent: true,
    ...(last?.at && { lastActiveAt: last.at }),
  }
}
