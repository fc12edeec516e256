import { lookup } from 'node:dns'
import type { LookupFunction } from 'node:net'
import ipaddr from 'ipaddr.js'

/*
 * Checks for requests to untrusted addresses, which must not reach this machine or its networks unless the
 * user agrees.
 */

/** Thrown instead of connecting to this machine or its networks. */
export class NotPublicError extends Error {
  override name = 'NotPublicError'
}

export function isPublicAddress(address: string): boolean {
  const named = ipaddr.process(address)
  // In networks with IPv6 only, an IPv4 address is reached through an IPv6 address that ends with it.
  const reached = named.range() === 'rfc6052' ? ipaddr.fromByteArray(named.toByteArray().slice(12)) : named
  return reached.range() === 'unicast'
}

/**
 * Checks addresses at the time of the connection: a name could resolve to a harmless address for an earlier
 * check, and then to another. Numeric addresses are never looked up, and have to be checked separately.
 */
export const checkedLookup =
  (mayConnect = isPublicAddress): LookupFunction =>
  (name, options, done) =>
    lookup(name, { ...options, all: true }, (error, found) => {
      if (error || !found.every(({ address }) => mayConnect(address)))
        done(error ?? new NotPublicError('Not a public address.'), [])
      else if (options.all) done(null, found)
      else done(null, found[0]!.address, found[0]!.family)
    })
