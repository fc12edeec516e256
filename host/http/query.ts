import { BOUNDED_READS } from '../../renderer/contracts/wire/names.ts'
import { HostError } from './hostError.ts'

/** A whole number, or nothing for anything else. */
export function numberOf(query: URLSearchParams, name: string): number | undefined {
  const value = query.get(name)
  return value === null || !/^\d+$/.test(value) ? undefined : Number(value)
}

/** The echo by which a client learns that its limits are kept. Nothing for one that did not ask. */
export function readsCapability(query: URLSearchParams): { reads: typeof BOUNDED_READS } | undefined {
  const asked = query.get('reads')
  if (asked === null) return undefined
  if (asked === BOUNDED_READS) return { reads: BOUNDED_READS }
  throw new HostError(400, 'invalid_reads_capability', `This host does not know the reads "${asked}".`)
}
