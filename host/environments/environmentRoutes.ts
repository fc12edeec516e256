/*
 * Connects the HTTP addresses below `/api/environments` to the managed environments and to the
 * tickets, and keeps no state of its own. The scopes follow what a request can do: reading and
 * tickets need `session:read`, connecting, disconnecting and pairing need `session:operate`, and
 * changes to an environment or its trust need `projects:manage`. Failures of the called methods
 * aren't caught here, so they reach the router.
 */
import * as z from 'zod'
import {
  EnvironmentCreateSchema,
  EnvironmentRevisionSchema,
  EnvironmentTrustSchema,
  EnvironmentUpdateSchema,
} from '../../renderer/contracts/records/hosts/managedEnvironment.ts'
import { HostError } from '../http/hostError.ts'
import { get, post, type Route } from '../http/route.ts'
import { environmentPath } from '../../renderer/contracts/wire/environmentPath.ts'
import type { ManagedEnvironments } from './managedEnvironments.ts'
import type { ParentTickets } from './parentTickets.ts'

/**
 * Accepts whatever body arrives, even none, for routes that need only the ID from the path.
 */
const nothing = z.unknown()
/**
 * An empty ticket already fails this check, so it never reaches `renew` or `release`.
 */
const TicketSchema = z.object({ ticket: z.string().min(1) })

/**
 * WebSocket and media tickets come from the same `issue` call. Renewing one needs the
 * environment's ID as well, while releasing needs only the ticket. Pairing hands on the scopes of
 * the asking session, so that `pair` knows what this client may do here.
 */
export function createEnvironmentRoutes(environments: ManagedEnvironments, tickets: ParentTickets): Route[] {
  // Wraps a result as `{ environment }`. Because of the `await`, it takes both plain values and
  // promises, and a rejected promise rejects the route's answer too.
  const one = async (environment: unknown) => ({ environment: await environment })
  return [
    get('/api/environments', 'session:read', () => ({ environments: environments.list() })),
    get('/api/environments/:id', 'session:read', ({ params }) => one(environments.get(params.id))),
    post('/api/environments', 'projects:manage', '64 KB', EnvironmentCreateSchema, ({ body }) =>
      one(environments.create(body)),
    ),
    post('/api/environments/:id', 'projects:manage', '64 KB', EnvironmentUpdateSchema, ({ params, body }) =>
      one(environments.update(params.id, body)),
    ),
    post(
      '/api/environments/:id/delete',
      'projects:manage',
      '64 KB',
      EnvironmentRevisionSchema,
      ({ params, body }) => environments.remove(params.id, body.expectedRevision),
    ),
    post('/api/environments/:id/connect', 'session:operate', '64 KB', nothing, ({ params }) =>
      one(environments.connect(params.id)),
    ),
    post('/api/environments/:id/disconnect', 'session:operate', '64 KB', nothing, ({ params }) =>
      one(environments.disconnect(params.id)),
    ),
    post(
      '/api/environments/:id/upgrade',
      'projects:manage',
      '64 KB',
      EnvironmentRevisionSchema,
      ({ params, body }) => one(environments.upgrade(params.id, body.expectedRevision)),
    ),
    post('/api/environments/:id/trust-probe', 'projects:manage', '64 KB', nothing, ({ params }) =>
      environments.probe(params.id),
    ),
    post(
      '/api/environments/:id/trust-accept',
      'projects:manage',
      '64 KB',
      EnvironmentTrustSchema,
      ({ params, body }) => one(environments.trust(params.id, body)),
    ),
    post('/api/environments/:id/adopt-legacy', 'projects:manage', '64 KB', nothing, () => {
      // The handler answers each ID this way, without looking it up.
      throw new HostError(404, 'legacy_connection_not_found', 'There is no earlier connection with this ID.')
    }),
    post(
      '/api/environments/:id/pairing',
      'session:operate',
      '64 KB',
      nothing,
      async ({ params, session }) => ({
        pairing: await environments.pair(params.id, environmentPath(params.id), session.scopes),
      }),
    ),
    post('/api/environments/:id/websocket-ticket', 'session:read', '64 KB', nothing, ({ params, session }) =>
      tickets.issue(params.id, session),
    ),
    post('/api/environments/:id/media-ticket', 'session:read', '64 KB', nothing, ({ params, session }) =>
      tickets.issue(params.id, session),
    ),
    post('/api/environments/:id/media-renew', 'session:read', '64 KB', TicketSchema, ({ params, body }) =>
      tickets.renew(params.id, body.ticket),
    ),
    post('/api/environments/:id/media-release', 'session:read', '64 KB', TicketSchema, ({ body }) =>
      tickets.release(body.ticket),
    ),
  ]
}
