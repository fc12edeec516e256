import type {
  BoundedProjectListPage,
  BoundedThreadListPage,
} from '../../contracts/records/hosts/catalogPages.ts'
import { decodeInventoryCursor } from '../../contracts/wire/cursors.ts'
import { BoundedReadError } from './boundedReads.ts'

/*
 * An inventory is the complete list of a host's projects or threads, read in pages. Its first page names the
 * last project or thread that the pages will contain (the frontier). Pages with a missing or different
 * frontier are rejected: they could lack some projects or threads, which this window would then treat as
 * deleted.
 */

export function checkThreadInventoryFrontier(page: BoundedThreadListPage): void {
  checkFrontier('thread', page.threads, page.nextCursor, page.inventoryFrontier)
}

export function checkProjectInventoryFrontier(page: BoundedProjectListPage): void {
  checkFrontier('project', page.projects, page.projectsNextCursor, page.inventoryFrontier)
}

function checkFrontier(
  kind: 'thread' | 'project',
  rows: readonly unknown[],
  nextCursor: string | null,
  frontier: string | undefined,
): void {
  if (rows.length > 0 && frontier === undefined) {
    throw new BoundedReadError(
      'bounded_response_invalid',
      `The first bounded ${kind} inventory page omitted its inventoryFrontier.`,
    )
  }
  if (nextCursor === null || frontier === undefined) return
  if (frontierOf(kind, nextCursor) === frontier) return
  throw new BoundedReadError(
    'bounded_response_invalid',
    `The bounded ${kind} inventory cursor frontier disagrees with inventoryFrontier.`,
  )
}

function frontierOf(kind: 'thread' | 'project', cursor: string): string | undefined {
  try {
    return decodeInventoryCursor(kind, cursor).frontier
  } catch {
    // Without a frontier, the check fails, so that a page with an unreadable cursor is rejected.
    return undefined
  }
}
