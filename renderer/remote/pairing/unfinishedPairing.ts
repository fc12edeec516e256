import * as z from 'zod'
import { TokenGrantSchema, type TokenGrant } from '../../contracts/records/hosts/tokenGrant.ts'

const STORAGE_KEY = 'quorvane:unfinished-pairing'
const UnfinishedPairingSchema = z.object({
  endpoint: z.string(),
  credential: z.string(),
  grant: TokenGrantSchema,
})
type UnfinishedPairing = z.infer<typeof UnfinishedPairingSchema>

/**
 * What a link's credential was traded for, until the tokens are where they belong. A link works once, and reading the
 * host's rows takes seconds: after a reload or a short failure the same link goes on from here. Only this tab knows it.
 */
export const unfinishedPairing = {
  grantFor(endpoint: string, credential: string): TokenGrant | undefined {
    const pairing = inSession((storage) =>
      UnfinishedPairingSchema.parse(JSON.parse(storage.getItem(STORAGE_KEY) ?? '')),
    )
    return pairing?.endpoint === endpoint && pairing.credential === credential ? pairing.grant : undefined
  },
  keep: (pairing: UnfinishedPairing): void =>
    inSession((storage) => storage.setItem(STORAGE_KEY, JSON.stringify(pairing))),
  forget: (): void => inSession((storage) => storage.removeItem(STORAGE_KEY)),
}

/** Without storage a link is good for one attempt only. */
function inSession<Result>(work: (storage: Storage) => Result): Result | undefined {
  try {
    return work(sessionStorage)
  } catch {
    return undefined
  }
}
