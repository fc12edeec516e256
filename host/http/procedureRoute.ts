import * as z from 'zod'
import { nonEmpty } from '../../renderer/contracts/kit.ts'
import { procedureDescriptor } from '../../renderer/contracts/procedures/catalogue.ts'
import { isRemoteRoutedProcedure, RemoteOwnerRouteTable } from '../../renderer/contracts/procedures/routes.ts'
import type { Scope } from '../../renderer/contracts/wire/scopes.ts'
import { HostError, notFound } from './hostError.ts'
import type { Procedure } from './procedure.ts'
import { bytesOf, tooLarge } from './readBody.ts'
import { parseRequest } from './readJsonBody.ts'
import { post, type Route } from './route.ts'
import { requireScope, type Session } from './session.ts'

const CallSchema = z.object({ procedure: nonEmpty, payload: z.unknown() })

/**
 * The single route through which clients call all procedures. Each procedure has its own scope, so
 * permissions are checked after the name in the body is known.
 */
export function createProcedureRoute(procedures: ReadonlyMap<string, Procedure>): Route {
  const route = post(
    '/api/git/call',
    'session:read',
    '64 MB',
    CallSchema,
    async ({ body, session, signal }) => {
      const name = requireAllowed(body.procedure, session)
      const procedure = procedures.get(name)
      if (!procedure) throw notFound(`This host doesn't support "${name}".`)
      const payload = parseRequest(procedureDescriptor(name)!.payloadSchema, body.payload)
      const result = await procedure.handle(payload, { session, signal })
      // Clients reject any `result`, even null, from a procedure that returns nothing.
      return result === undefined ? {} : { result }
    },
  )
  return {
    ...route,
    // Each procedure has its own size limit, but its name is in the body. Until the body was read, use the
    // largest limit of all procedures that the session may call.
    size: ({ scopes }) => Math.max(...scopes.map((scope) => LARGEST_PAYLOADS.get(scope) ?? 0)),
    operation(body: z.output<typeof CallSchema>, session, bytes) {
      const name = requireAllowed(body.procedure, session)
      const { scope, size, mutation } = RemoteOwnerRouteTable[name]
      if (bytes > bytesOf(size)) throw tooLarge()
      return mutation || scope === 'session:operate' ? name : undefined
    },
  }
}

const LARGEST_PAYLOADS = new Map<Scope, number>()
for (const { scope, size } of Object.values(RemoteOwnerRouteTable)) {
  LARGEST_PAYLOADS.set(scope, Math.max(bytesOf(size), LARGEST_PAYLOADS.get(scope) ?? 0))
}

function requireAllowed(name: string, session: Session) {
  if (!isRemoteRoutedProcedure(name)) {
    throw new HostError(403, 'git_procedure_not_allowed', `Procedure "${name}" is not available to clients.`)
  }
  requireScope(session, RemoteOwnerRouteTable[name].scope)
  return name
}
