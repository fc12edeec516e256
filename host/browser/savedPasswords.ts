import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import * as z from 'zod'
import { parseJson } from '../../renderer/contracts/helpers/parseJson.ts'
import { parseUrl } from '../../renderer/contracts/helpers/parseUrl.ts'
import type { ProcedurePayload } from '../../renderer/contracts/procedures/catalogue.ts'
import type { BrowserCredential } from '../../renderer/contracts/records/hosts/browser.ts'
import { PASSWORD_SAVED_CODE } from '../../renderer/contracts/wire/names.ts'
import { HostError } from '../http/hostError.ts'
import type { SecretStore } from '../secrets/secretStore.ts'

const SCOPE = 'browser-passwords'
/** How long to wait for the key store. A locked one answers only once the user has unlocked it. */
const PATIENCE_MS = 2_000

const SavedSchema = z.object({
  origin: z.string(),
  username: z.string(),
  password: z.string(),
  createdAt: z.number(),
  updatedAt: z.number(),
  source: z.string().optional(),
})
type Saved = z.infer<typeof SavedSchema>
type Fields = Pick<Saved, 'origin' | 'username' | 'password'>

type Edit = Fields & Pick<ProcedurePayload<'browserUpsertCredential'>, 'id' | 'updatedAt' | 'replaces'>

export type SavedPasswords = ReturnType<typeof createSavedPasswords>

/**
 * Saves passwords only if the system's key store can encrypt them. Thieves would look for a plain file with
 * the passwords of all sites.
 */
export function createSavedPasswords(secrets: SecretStore, onChange: () => void) {
  function read(): Map<string, Saved> {
    // Throw while the key store is locked: an empty list would wrongly say that there are no passwords.
    secrets.requireReadable()
    const texts = Object.entries(secrets.read(SCOPE))
    return new Map(texts.map(([id, text]) => [id, SavedSchema.parse(parseJson(text))]))
  }

  function write(all: Map<string, Saved>) {
    const texts = [...all].map(([id, saved]) => [id, JSON.stringify(saved)] as const)
    secrets.replace(SCOPE, Object.fromEntries(texts))
    onChange()
  }

  function find(id: string): Saved {
    const saved = read().get(id)
    if (!saved) throw new HostError(404, 'unknown_password', 'This password is no longer saved.')
    return saved
  }

  /**
   * Whether the file with the passwords is encrypted, or can be. Undefined if that first needs a key store
   * that the user has yet to unlock.
   */
  const isPossible = () => Promise.race([secrets.isSealed, wait(PATIENCE_MS, undefined)])

  async function requireKeyStore() {
    const isSealed = await isPossible()
    if (isSealed) return
    if (isSealed === undefined) {
      throw new HostError(
        500,
        'key_store_locked',
        "Your system's key store is locked. Unlock it, then try again.",
      )
    }
    throw new HostError(
      501,
      'no_key_store',
      "Passwords can't be saved: this system has no key store that Quorvane can use.",
    )
  }

  return {
    isPossible,
    list: (): BrowserCredential[] =>
      [...read()]
        .map(([id, { password: _password, ...about }]) => ({ id, ...about }))
        .toSorted((a, b) => a.origin.localeCompare(b.origin) || a.username.localeCompare(b.username)),
    password: (id: string) => find(id).password,
    /**
     * Throws if this would lose another entry's password, or one that has changed since the client read it,
     * unless `replaces` is set.
     */
    async save({ id, updatedAt, replaces, ...fields }: Edit): Promise<void> {
      await requireKeyStore()
      const all = read()
      const known = id ? find(id) : undefined
      const origin = siteOf(fields.origin)
      // A site has only one password for each user name, so find the one that this would replace.
      const same = [...all].find(
        ([other, saved]) => other !== id && saved.origin === origin && saved.username === fields.username,
      )
      const lost = same?.[1] ?? (known && updatedAt !== undefined && known.updatedAt !== updatedAt && known)
      if (lost && lost.password !== fields.password && !replaces) {
        const sentence = `A different password for "${lost.username}" on ${lost.origin} is already saved.`
        throw new HostError(409, PASSWORD_SAVED_CODE, sentence)
      }
      if (same) all.delete(same[0])
      const now = Date.now()
      const createdAt = known?.createdAt ?? now
      all.set(id ?? same?.[0] ?? randomUUID(), { ...known, ...fields, origin, createdAt, updatedAt: now })
      write(all)
    },
    remove(id: string): void {
      const all = read()
      if (all.delete(id)) write(all)
    },
    /**
     * Adds the passwords of those sites and user names that have none yet, and returns how many these are.
     */
    async add(found: readonly Fields[], source: string): Promise<number> {
      await requireKeyStore()
      const all = read()
      const keyOf = ({ origin, username }: Fields) => JSON.stringify([origin, username])
      const known = new Set([...all.values()].map(keyOf))
      const before = all.size
      const now = Date.now()
      for (const fields of found) {
        const saved = { ...fields, origin: siteOf(fields.origin), source, createdAt: now, updatedAt: now }
        if (known.has(keyOf(saved))) continue
        known.add(keyOf(saved))
        all.set(randomUUID(), saved)
      }
      if (all.size > before) write(all)
      return all.size - before
    },
  }
}

/**
 * Returns the origin of a web address. Browsers save the address of a form's page, while users type the name
 * of the site. Other text is returned as it is.
 */
export function siteOf(address: string): string {
  const url = parseUrl(/^[a-z][a-z\d+.-]*:\/\//i.test(address) ? address : `https://${address}`)
  return url && /^https?:$/.test(url.protocol) ? url.origin : address
}
