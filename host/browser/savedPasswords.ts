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
/** A key store that is locked answers only once somebody has unlocked it. */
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

/** Kept only where the system has a key for them: in a plain file, passwords of all sites would be a find. */
export function createSavedPasswords(secrets: SecretStore, onChange: () => void) {
  function read(): Map<string, Saved> {
    // While the key store is locked, an empty list would say that there are none.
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

  /** Nothing while the system waits for its user. */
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
    /** Refuses to take the place of another password unless the user agrees. */
    async save({ id, updatedAt, replaces, ...fields }: Edit): Promise<void> {
      await requireKeyStore()
      const all = read()
      const known = id ? find(id) : undefined
      const origin = siteOf(fields.origin)
      // There is one for each name on a site.
      const same = [...all].find(
        ([other, saved]) => other !== id && saved.origin === origin && saved.username === fields.username,
      )
      const lost = same?.[1] ?? (known && updatedAt !== undefined && known.updatedAt !== updatedAt && known)
      if (lost && lost.password !== fields.password && !replaces) {
        const sentence = `A different password for "${lost.username}" on ${lost.origin} is saved already.`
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
    /** Those that the user has here already stay as they are. Answers how many are new. */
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

/** Browsers know the page of a form, users type the name of the site. What is no web address stays as it is. */
export function siteOf(address: string): string {
  const url = parseUrl(/^[a-z][a-z\d+.-]*:\/\//i.test(address) ? address : `https://${address}`)
  return url && /^https?:$/.test(url.protocol) ? url.origin : address
}
