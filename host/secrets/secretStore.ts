import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import * as z from 'zod'
import { parseJson } from '../../renderer/contracts/helpers/parseJson.ts'
import { HostError } from '../http/hostError.ts'

type Secrets = Readonly<Record<string, string>>

/** The keys and tokens of all services, apart from everything that clients read. A scope names whose they are. */
export type SecretStore = {
  read(scope: string): Secrets
  /** What is left out is forgotten. */
  replace(scope: string, secrets: Secrets): void
}

const FileSchema = z.record(z.string(), z.record(z.string(), z.string()))

export function createSecretStore(dataDir: string): SecretStore {
  const path = join(dataDir, 'secrets.json')
  const stored = readScopes(path)
  let scopes = stored ?? {}
  return {
    read: (scope) => scopes[scope] ?? {},
    replace(scope, secrets) {
      const { [scope]: before = {}, ...others } = scopes
      if (JSON.stringify(before) === JSON.stringify(secrets)) return
      if (!stored) {
        const message = `${path} can't be read. Mend or remove it, then start Quorvane again.`
        throw new HostError(500, 'secrets_unreadable', message)
      }
      const next = Object.keys(secrets).length > 0 ? { ...others, [scope]: secrets } : others
      const draft = `${path}.new`
      // A file that is there already would keep its rights.
      rmSync(draft, { force: true })
      writeFileSync(draft, JSON.stringify(next), { mode: 0o600, flag: 'wx', flush: true })
      renameSync(draft, path)
      scopes = next
    },
  }
}

/** Nothing for a file that can't be read: it may still hold keys, so it is never written over. */
function readScopes(path: string): Record<string, Secrets> | undefined {
  try {
    return FileSchema.safeParse(parseJson(readFileSync(path, 'utf8'))).data
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? {} : undefined
  }
}
