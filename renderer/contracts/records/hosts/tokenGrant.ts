import * as z from 'zod'
import { nonEmpty } from '../../kit.ts'

/** What a host returns for a pairing credential or a refresh token. Times are ISO dates. */
export const TokenGrantSchema = z.object({
  accessToken: nonEmpty,
  expiresAt: nonEmpty,
  refreshToken: nonEmpty.optional(),
  refreshTokenExpiresAt: nonEmpty.optional(),
  /** Hosts send these at least when pairing. Some may be unknown to this client. */
  scopes: z.array(z.string()).optional(),
})
export type TokenGrant = z.infer<typeof TokenGrantSchema>
