import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { NEGOTIATED_READ_LIMITS } from '../../contracts/wire/readLimits.ts'
import { BoundedReadError, isBoundedReadError, type BoundedReadProof } from '../client/boundedReads.ts'
import type { ListMode } from '../client/catalog.ts'
import type { RemoteHostClient } from '../client/remoteHostClient.ts'
import { untilIdle } from '../values/untilIdle.ts'
import type { CatalogKind, CatalogSyncDeps } from './owners.ts'
import { mergeRowsById, reconcileRowList, splitIncomingThreadRows } from './rows.ts'
import type { CatalogPass } from './state.ts'

export type CatalogPage = { ids: string[]; nextCursor: string | null; proof: BoundedReadProof } & (
  | { kind: 'threads'; rows: Thread[] }
  | { kind: 'projects'; rows: Project[] }
)

/** The position of the next page, or an empty object for the first one. */
export interface PagePlace {
  cursor?: string | null | undefined
  proof?: BoundedReadProof | undefined
}

const READS: Record<ListMode, { limit: number; lostEcho: string }> = {
  page: { limit: 100, lostEcho: 'A bounded paint response lost its reads echo.' },
  inventory: { limit: 200, lostEcho: 'A bounded thread inventory response lost its reads echo.' },
}

const LONGEST_PAUSE_MS = 500

/**
 * Call before reading each further page. A host with thousands of threads has dozens of pages. Without
 * pauses, each page would interrupt the rendering of the previous one, and the window would stay empty until
 * the last page.
 */
export const pauseBeforePage = () => untilIdle(LONGEST_PAUSE_MS)

/**
 * Reads a page of a host's projects or threads. In the mode `page`, they come in the order that the user has
 * arranged. `inventory` is for reading the complete list.
 */
export async function readCatalogPage(
  client: RemoteHostClient,
  kind: CatalogKind,
  mode: ListMode,
  { cursor, proof }: PagePlace = {},
): Promise<CatalogPage> {
  const { limit, lostEcho } = READS[mode]
  const read = { mode, ...NEGOTIATED_READ_LIMITS, ...(cursor && { cursor }) }
  if (kind === 'projects') {
    const page = await client.boundedProjectListPage({ ...read, projectLimit: limit })
    const { projects: rows, projectsNextCursor: nextCursor } = page
    return { kind, rows, ids: idsOf(rows), nextCursor, proof: { reads: page.reads } }
  }
  const answer = await client.boundedThreadListPage({ ...read, limit, ...(cursor && { after: proof }) })
  if (answer.negotiation !== 'bounded') {
    throw new BoundedReadError('reads_echo_absent_after_negotiation', lostEcho)
  }
  const { threads: rows, nextCursor, reads } = answer.page
  return { kind, rows, ids: idsOf(rows), nextCursor, proof: { reads } }
}

/**
 * Stores a page of a host's projects or threads. `sequence` is the last event that was applied before the
 * page was requested. Returns false if threads were skipped because this window has received newer events
 * about them. They have to be read again.
 */
export function commitCatalogPage({ deps, key }: CatalogPass, page: CatalogPage, sequence: number): boolean {
  if (page.kind === 'threads') return commitCatalogThreadRows(deps, key, page.rows, sequence)
  commitCatalogProjectRows(deps, key, page.rows)
  return true
}

export function commitCatalogThreadRows(
  deps: CatalogSyncDeps,
  key: string,
  incoming: readonly Thread[],
  sequence: number,
): boolean {
  const existing = deps.runtimeThreads(key) ?? []
  const { rows, staleThreadIds } = splitIncomingThreadRows(sequence, incoming, existing, (id) =>
    deps.appliedThreadSeq(key, id),
  )
  const merged = mergeRowsById(existing, reconcileRowList(existing, rows))
  deps.commitThreadRows(key, merged, staleThreadIds, new Set(idsOf(incoming)))
  return staleThreadIds.size === 0
}

export function commitCatalogProjectRows(
  deps: CatalogSyncDeps,
  key: string,
  incoming: readonly Project[],
): void {
  const existing = deps.runtimeProjects(key) ?? []
  deps.commitProjectRows(key, mergeRowsById(existing, reconcileRowList(existing, incoming)))
}

/** Reports an error only if the host has violated the protocol. Lost connections are handled elsewhere. */
export function reportCatalogProtocolError(
  { deps, key, kind, isCurrent }: CatalogPass,
  error: unknown,
): void {
  if (isBoundedReadError(error) && isCurrent()) deps.reportProtocolError(key, error, kind)
}

export const idsOf = (rows: readonly { id: string }[] = []): string[] => rows.map(({ id }) => id)
