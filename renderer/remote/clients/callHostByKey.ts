import type { CallableName, ProcedurePayload, ProcedureResult } from '../../contracts/procedures/catalogue.ts'
import { callHost } from '../../runtime/bridge.ts'
import { withClient } from './withClient.ts'

/**
 * Calls a procedure on the given host, or on the window's own host if there is no key. Use this if the
 * payload has no folder or thread from which `callHost` could find out the host.
 */
export function callHostByKey<Name extends CallableName>(
  key: string | undefined,
  name: Name,
  payload: ProcedurePayload<Name>,
): Promise<ProcedureResult<Name>> {
  const call = callHost as (name: Name, payload: unknown) => Promise<unknown>
  const answer = key
    ? withClient(key, (client) => client.callRemoteProcedure<string>(name, payload))
    : call(name, payload)
  return answer as Promise<ProcedureResult<Name>>
}
