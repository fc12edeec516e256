import type { CallableName, ProcedurePayload, ProcedureResult } from '../../contracts/procedures/catalogue.ts'
import { callHost } from '../../runtime/bridge.ts'
import { withClient } from './withClient.ts'

/**
 * Calls a procedure on a given host, for payloads without a folder or thread that would identify it. Without
 * a key, the window's own host is called.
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
