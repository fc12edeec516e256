import * as z from 'zod'
import { nonEmpty } from '../../kit.ts'

/** What a host returns for a pairing credential or a refresh token. Times are ISO dates. */
export const TokenGrantSchema = z.object({
  accessToken: nonEmpty,
  expiresAt: nonEmpty,
  refreshToken: nonEmpty.optional(),
  refreshTokenExpiresAt: nonEmpty.optional(),
  /** Only present when pairing. Hosts may send scopes that this client doesn't know. */
  scopes: z.array(z.string()).optional(),
})
export type TokenGrant = z.infer<typeof TokenGrantSchema>
