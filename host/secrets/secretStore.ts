import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import * as z from 'zod'
import { parseJson } from '../../renderer/contracts/helpers/parseJson.ts'
import { HostError } from '../http/hostError.ts'
import type { KeyStore } from './keyStore.ts'
import { type Key, newKey, seal, type Sealed, SealedSchema, unseal } from './sealedSecrets.ts'

type Secrets = Readonly<Record<string, string>>

/** The keys and tokens of all services, apart from everything that clients read. A scope names whose they are. */
export type SecretStore = {
  read(scope: string): Secrets
  /** What is left out is forgotten. */
  replace(scope: string, secrets: Secrets): void
  /** False while nobody can say which secrets there are: the key store is locked, or the file is damaged. */
  isReadable(): boolean
  /** Fails while it isn't readable, and asks the key store again for the next try. */
  requireReadable(): void
  /** Whether the file is encrypted with a key that the system keeps. A plain one waits until its key store is unlocked. */
  isSealed: Promise<boolean>
}

const ScopesSchema = z.record(z.string(), z.record(z.string(), z.string()))
type Scopes = z.infer<typeof ScopesSchema>
const FileSchema = z.union([SealedSchema, ScopesSchema])

/** One that is open answers at once. Whoever has to unlock it may be away, or not see the system's question. */
const START_WAITS_MS = 2_000
/** A locked store puts a question before the user each time. */
const ASK_AGAIN_MS = 5 * 60_000

/**
 * Without a key store, as on a machine where nobody signs in to a desktop, the file is plain and readable only by its
 * owner. Such a file is sealed as soon as there is a store.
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

  /** The file changes only once the store is known to hand the key out again. */
  async function protect(known: KeyStore): Promise<boolean> {
    const made = newKey()
    await known.write(made.name, made.value)
    if ((await known.read(made.name)) !== made.value || !scopes) return false
    // An empty one can wait: were the key lost meanwhile, it would be in the way.
    if (Object.keys(scopes).length > 0) write(path, seal(JSON.stringify(scopes), made))
    key = made
    return true
  }

  /** Once at a time: the system may still wait for its user. */
  function ask(): Promise<void> | undefined {
    if (!sealed || scopes) return undefined
    return (asking ??= unlock(sealed)
      .catch(() => undefined)
      .finally(() => {
        asking = undefined
        // Only now: whoever says no to a question that stood for an hour isn't asked again at once.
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
      // The user may have unlocked the store meanwhile.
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
  // A file that is there already would keep its rights.
  rmSync(draft, { force: true })
  writeFileSync(draft, JSON.stringify(content), { mode: 0o600, flag: 'wx', flush: true })
  renameSync(draft, path)
}

/** Nothing for a file that can't be read: it may still hold keys, so it is never written over. */
function readFile(path: string): z.infer<typeof FileSchema> | undefined {
  try {
    return FileSchema.safeParse(parseJson(readFileSync(path, 'utf8'))).data
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? {} : undefined
  }
}
