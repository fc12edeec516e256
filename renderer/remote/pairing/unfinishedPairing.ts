import * as z from 'zod'
import { TokenGrantSchema } from '../../contracts/records/hosts/tokenGrant.ts'

const STORAGE_KEY = 'quorvane:unfinished-pairing'
const UnfinishedPairingSchema = z.object({
  endpoint: z.string(),
  credential: z.string(),
  proof: z.string(),
  /** The tokens that the host issued. Undefined until it has answered. */
  grant: TokenGrantSchema.optional(),
})
type UnfinishedPairing = z.infer<typeof UnfinishedPairingSchema>

/**
 * Stores the credential of a link and the resulting tokens until the pairing is complete. A link works only
 * once, and reading the host's projects and threads takes seconds. After a reload or a short failure, the
 * same link continues from here. Other tabs can't access this.
 */
export const unfinishedPairing = {
  /** Returns the pairing with this link, including the progress of an earlier attempt. */
  begin(endpoint: string, credential: string): UnfinishedPairing {
    const before = inSession((storage) =>
      UnfinishedPairingSchema.parse(JSON.parse(storage.getItem(STORAGE_KEY) ?? '')),
    )
    if (before?.credential !== credential) return keep({ endpoint, credential, proof: crypto.randomUUID() })
    // The user may try the same link at another address of the host. Keep the proof, by which the host
    // recognizes that the link is used by the same client again.
    return before.endpoint === endpoint ? before : keep({ endpoint, credential, proof: before.proof })
  },
  keep,
  forget: (): void => inSession((storage) => storage.removeItem(STORAGE_KEY)),
}

function keep(pairing: UnfinishedPairing): UnfinishedPairing {
  inSession((storage) => storage.setItem(STORAGE_KEY, JSON.stringify(pairing)))
  return pairing
}

/**
 * Runs `work` with the storage of this browser tab. If the browser blocks storage, an interrupted pairing
 * can't be continued, so the user needs a new link.
 */
function inSession<Result>(work: (storage: Storage) => Result): Result | undefined {
  try {
    return work(sessionStorage)
  } catch {
    return undefined
  }
}
