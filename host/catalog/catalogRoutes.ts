import {
  CatalogMembershipRequestSchema,
  type CatalogMembership,
} from '../../renderer/contracts/records/hosts/catalogPages.ts'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import type { ThreadListOrder } from '../../renderer/contracts/wire/cursors.ts'
import { BOUNDED_READS } from '../../renderer/contracts/wire/names.ts'
import { LIST_PAGE_LIMIT, pageLimit } from '../../renderer/contracts/wire/readLimits.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { HostError } from '../http/hostError.ts'
import { numberOf, readsCapability } from '../http/query.ts'
import { get, post, type Route } from '../http/route.ts'
import {
  readInventoryPage,
  readProjectPage,
  readThreadPage,
  type PageRequest,
} from '../store/catalogPages.ts'
import { visibleProject } from './visibleProject.ts'

/**
 * Serves the lists of projects and threads, in pages. Only the snapshot contains the whole lists, unless the
 * client asks for limits. The host confirms to such clients that it supports that.
 */
export function createCatalogRoutes(host: HostContext, modules: readonly HostModule[]): Route[] {
  const { store, catalog, events, settings } = host
  return [
    get('/api/snapshot', 'session:read', ({ query, session }) => {
      const reads = readsCapability(query)
      const maxBytes = numberOf(query, 'maxBytes')
      // Projects may fill a quarter of the answer, because they are few and small, and threads half of it.
      // The other fields need the rest.
      const projects = reads
        ? readProjectPage(store, {
            limit: pageLimit(numberOf(query, 'projectLimit'), LIST_PAGE_LIMIT),
            cursor: null,
            maxBytes: maxBytes && maxBytes / 4,
          })
        : { rows: catalog.projects(), nextCursor: null }
      const threads = readThreadPage(store, orderOf(query), {
        limit: query.has('threadLimit')
          ? pageLimit(numberOf(query, 'threadLimit'), LIST_PAGE_LIMIT)
          : 100_000,
        cursor: null,
        maxBytes: maxBytes && maxBytes / 2,
      })
      return {
        ...reads,
        threads: threads.rows,
        projects: projects.rows.map((project) => visibleProject(session, project)),
        workspaces: settings.read().workspaces,
        runtimeSummariesByThread: {},
        ...Object.assign({}, ...modules.map((module) => module.snapshot?.())),
        threadsNextCursor: threads.nextCursor,
        ...(reads && { projectsNextCursor: projects.nextCursor }),
        snapshotSeq: events.seq,
        snapshotEpoch: events.epoch,
      } as object
    }),
    get('/api/threads', 'session:read', ({ query }) => {
      const reads = readsCapability(query)
      const request = pageRequest(query, 'limit')
      if (query.get('mode') === 'inventory') {
        const page = readInventoryPage(store, 'thread', request)
        return { ...reads, threads: page.rows, nextCursor: page.nextCursor, inventoryFrontier: page.frontier }
      }
      const page = readThreadPage(store, orderOf(query), request)
      return { ...reads, threads: page.rows, nextCursor: page.nextCursor }
    }),
    get('/api/projects', 'session:read', ({ query, session }) => {
      const reads = readsCapability(query)
      const request = pageRequest(query, 'projectLimit')
      if (query.get('mode') === 'inventory') {
        const page = readInventoryPage<Project>(store, 'project', request)
        return {
          ...reads,
          projects: page.rows.map((project) => visibleProject(session, project)),
          projectsNextCursor: page.nextCursor,
          inventoryFrontier: page.frontier,
        }
      }
      const page = readProjectPage(store, request)
      const projects = page.rows.map((project) => visibleProject(session, project))
      return { ...reads, projects, projectsNextCursor: page.nextCursor }
    }),
    post(
      '/api/catalog/membership',
      'session:read',
      '1 MB',
      CatalogMembershipRequestSchema,
      ({ body }): CatalogMembership => ({
        reads: BOUNDED_READS,
        existingThreadIds: body.threadIds.filter((id) => catalog.thread(id)),
        existingProjectIds: body.projectIds.filter((id) => catalog.project(id)),
      }),
    ),
  ]
}

function pageRequest(query: URLSearchParams, limit: string): PageRequest {
  return {
    limit: pageLimit(numberOf(query, limit), LIST_PAGE_LIMIT),
    cursor: query.get('cursor'),
    maxBytes: numberOf(query, 'maxBytes'),
  }
}

function orderOf(query: URLSearchParams): ThreadListOrder {
  const order = query.get('order') ?? 'manual'
  if (order === 'manual' || order === 'updated' || order === 'created') return order
  throw new HostError(400, 'invalid_request', `Threads cannot be listed by "${order}".`)
}
