import type { Scope } from '../../renderer/contracts/wire/scopes.ts'
import { HostError } from './hostError.ts'

/** A paired client. Several windows can share one session. */
export type Session = {
  readonly id: string
  readonly scopes: readonly Scope[]
  /** When the access token of this request expires, in milliseconds since the epoch. */
  readonly expiresAt: number
  /** Whether the client is a window of this machine's desktop app. */
  readonly isWindow?: boolean
}

export function requireScope(session: Session, scope: Scope): void {
  if (session.scopes.includes(scope)) return
  throw new HostError(
    403,
    'scope_missing',
    "This device isn't allowed to do that. Pair it again with a link for “Full control” from the host's settings.",
  )
}
