import type { CallableName, ProcedurePayload, ProcedureResult } from '../../contracts/procedures/catalogue.ts'
import { callHost } from '../../runtime/bridge.ts'
import { withClient } from './withClient.ts'

/** For what names no folder or thread by which the bridge could find its host. No key is the window's own host. */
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
