import * as z from 'zod'
import { TokenGrantSchema } from '../../contracts/records/hosts/tokenGrant.ts'

const STORAGE_KEY = 'quorvane:unfinished-pairing'
const UnfinishedPairingSchema = z.object({
  endpoint: z.string(),
  credential: z.string(),
  proof: z.string(),
  /** None while the host hasn't answered. */
  grant: TokenGrantSchema.optional(),
})
type UnfinishedPairing = z.infer<typeof UnfinishedPairingSchema>

/**
 * A link's credential on its way to the host, and what it was traded for, until the tokens are where they belong. A link
 * works once, and reading the host's rows takes seconds: after a reload or a short failure the same link goes on from here.
 * Only this tab knows it.
 */
export const unfinishedPairing = {
  /** This one, gone on with where it was begun before. */
  begin(endpoint: string, credential: string): UnfinishedPairing {
    const before = inSession((storage) =>
      UnfinishedPairingSchema.parse(JSON.parse(storage.getItem(STORAGE_KEY) ?? '')),
    )
    if (before?.credential !== credential) return keep({ endpoint, credential, proof: crypto.randomUUID() })
    // The same link may be tried at another address of its host.
    return before.endpoint === endpoint ? before : keep({ endpoint, credential, proof: before.proof })
  },
  keep,
  forget: (): void => inSession((storage) => storage.removeItem(STORAGE_KEY)),
}

function keep(pairing: UnfinishedPairing): UnfinishedPairing {
  inSession((storage) => storage.setItem(STORAGE_KEY, JSON.stringify(pairing)))
  return pairing
}

/** Without storage a link is good for one attempt only. */
function inSession<Result>(work: (storage: Storage) => Result): Result | undefined {
  try {
    return work(sessionStorage)
  } catch {
    return undefined
  }
}
