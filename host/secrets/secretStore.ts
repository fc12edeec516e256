import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import * as z from 'zod'
import { parseJson } from '../../renderer/contracts/helpers/parseJson.ts'
import { HostError } from '../http/hostError.ts'
import type { KeyStore } from './keyStore.ts'
import { type Key, newKey, seal, type Sealed, SealedSchema, unseal } from './sealedSecrets.ts'

type Secrets = Readonly<Record<string, string>>

/**
 * The keys and tokens of all services, separate from everything that clients can read. Each scope has the
 * secrets of one owner, such as an agent's profile.
 */
export type SecretStore = {
  read(scope: string): Secrets
  /** Replaces all secrets of a scope. */
  replace(scope: string, secrets: Secrets): void
  /** False if the secrets can't be read, because the key store is locked or the file is damaged. */
  isReadable(): boolean
  /**
   * Throws if the secrets can't be read. In that case, the host also asks the key store again, so that the
   * next attempt may succeed.
   */
  requireReadable(): void
  /**
   * Whether the file of secrets is encrypted. Resolves at once if it already is. Otherwise, the host first
   * tries to encrypt it, which waits until the system's key store is unlocked.
   */
  isSealed: Promise<boolean>
}

const ScopesSchema = z.record(z.string(), z.record(z.string(), z.string()))
type Scopes = z.infer<typeof ScopesSchema>
const FileSchema = z.union([SealedSchema, ScopesSchema])

/**
 * How long the host's start waits for the key store. An unlocked store answers at once. For a locked one, the
 * user may be away or not see the system's question.
 */
const START_WAITS_MS = 2_000
/**
 * After this time, `read` asks the key store again. Not sooner, because a locked store asks the user each
 * time.
 */
const ASK_AGAIN_MS = 5 * 60_000

/**
 * Opens the secrets. Without a key store, as on a machine where no user logs in to a desktop, the file is
 * plain text that only its owner can read. The host encrypts it at its first start with a key store.
 */
export async function openSecretStore(dataDir: string, keyStore?: KeyStore): Promise<SecretStore> {
  const path = join(dataDir, 'secrets.json')
  const stored = readFile(path)
  const sealed = stored && SealedSchema.safeParse(stored).data
  let key: Key | undefined
  let scopes = sealed ? undefined : (stored as Scopes | undefined)
  let askedAt = 0
  let asking: Promise<void> | undefined

  async function unlock({ keyName: name, ...rest }: Sealed): Promise<void> {
    const value = await keyStore?.read(name).catch(() => undefined)
    if (value === undefined || scopes) return
    const found = { name, value }
    scopes = ScopesSchema.parse(parseJson(unseal({ keyName: name, ...rest }, found)))
    key = found
  }

  /**
   * Encrypts the file with a new key. First checks that the key store returns this key, because the secrets
   * would be lost without it.
   */
  async function protect(known: KeyStore): Promise<boolean> {
    const made = newKey()
    await known.write(made.name, made.value)
    if ((await known.read(made.name)) !== made.value || !scopes) return false
    // Don't encrypt an empty file. It has nothing to protect, and if the key were lost, the host could no
    // longer store new secrets in it.
    if (Object.keys(scopes).length > 0) write(path, seal(JSON.stringify(scopes), made))
    key = made
    return true
  }

  /**
   * Asks the key store for the key. Simultaneous calls share one request, because the system may ask the user
   * each time.
   */
  function ask(): Promise<void> | undefined {
    if (!sealed || scopes) return undefined
    return (asking ??= unlock(sealed)
      .catch(() => undefined)
      .finally(() => {
        asking = undefined
        // The pause before the next question begins with the user's answer. If it began with the question, a
        // user who refuses after an hour would be asked again at once.
        askedAt = Date.now()
      }))
  }

  function requireReadable(): void {
    if (scopes) return
    void ask()
    throw unreadable(path, sealed !== undefined)
  }

  if (sealed) await Promise.race([ask(), wait(START_WAITS_MS)])
  return {
    isReadable: () => scopes !== undefined,
    requireReadable,
    isSealed: sealed
      ? Promise.resolve(true)
      : scopes && keyStore
        ? protect(keyStore).catch(() => false)
        : Promise.resolve(false),
    read(scope) {
      // The user may have unlocked the key store since the last attempt, so ask it again from time to time.
      if (Date.now() - askedAt > ASK_AGAIN_MS) void ask()
      return scopes?.[scope] ?? {}
    },
    replace(scope, secrets) {
      const { [scope]: before = {}, ...others } = scopes ?? {}
      if (JSON.stringify(before) === JSON.stringify(secrets)) return
      requireReadable()
      const next = Object.keys(secrets).length > 0 ? { ...others, [scope]: secrets } : others
      write(path, key ? seal(JSON.stringify(next), key) : next)
      scopes = next
    },
  }
}

function unreadable(path: string, isSealed: boolean): HostError {
  const message = isSealed
    ? `Your system's key store doesn't hand out the key of your secrets. Unlock it, then try again. If the key is lost, remove ${path} and enter them anew.`
    : `${path} can't be read. Mend or remove it, then start Quorvane again.`
  return new HostError(500, 'secrets_unreadable', message)
}

function write(path: string, content: Scopes | Sealed): void {
  const draft = `${path}.new`
  // An earlier attempt may have left a draft. Delete it, because writing fails if the file exists.
  rmSync(draft, { force: true })
  writeFileSync(draft, JSON.stringify(content), { mode: 0o600, flag: 'wx', flush: true })
  renameSync(draft, path)
}

/** Returns undefined for a file that can't be read. It may still contain keys, so it is never overwritten. */
function readFile(path: string): z.infer<typeof FileSchema> | undefined {
  try {
    return FileSchema.safeParse(parseJson(readFileSync(path, 'utf8'))).data
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? {} : undefined
  }
}
