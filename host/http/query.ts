import { BOUNDED_READS } from '../../renderer/contracts/wire/names.ts'
import { HostError } from './hostError.ts'

/** Returns the parameter as a whole number, or undefined if it is missing or malformed. */
export function numberOf(query: URLSearchParams, name: string): number | undefined {
  const value = query.get(name)
  return value === null || !/^\d+$/.test(value) ? undefined : Number(value)
}

/** Confirms that the host limits the size of its answers, if the client has asked for that. */
export function readsCapability(query: URLSearchParams): { reads: typeof BOUNDED_READS } | undefined {
  const asked = query.get('reads')
  if (asked === null) return undefined
  if (asked === BOUNDED_READS) return { reads: BOUNDED_READS }
  throw new HostError(400, 'invalid_reads_capability', `This host does not know the reads "${asked}".`)
}
