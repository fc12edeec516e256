import { lookup } from 'node:dns'
import type { LookupFunction } from 'node:net'
import ipaddr from 'ipaddr.js'

/* For requests whose address somebody else has chosen: they must never reach this machine or its networks. */

/** The connection was not made, since it would lead into this machine or its networks. */
export class NotPublicError extends Error {
  override name = 'NotPublicError'
}

export function isPublicAddress(address: string): boolean {
  const named = ipaddr.process(address)
  // Networks that speak IPv6 alone reach an older address by one that ends with it.
  const reached = named.range() === 'rfc6052' ? ipaddr.fromByteArray(named.toByteArray().slice(12)) : named
  return reached.range() === 'unicast'
}

/**
 * Checks as the connection is made: a name could answer a check beforehand with one address, and then with another. An
 * address written as numbers is not looked up, and has to be checked apart.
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
