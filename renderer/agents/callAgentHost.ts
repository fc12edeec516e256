import type { CallableName, ProcedurePayload, ProcedureResult } from '../contracts/procedures/catalogue.ts'
import { withClient } from '../remote/clients/withClient.ts'
import { callHost } from '../runtime/bridge.ts'

/** For procedures that name no folder by which the bridge could find their host. None is the window's own. */
export function callAgentHost<Name extends CallableName>(
  hostId: string | undefined,
  name: Name,
  payload: ProcedurePayload<Name>,
): Promise<ProcedureResult<Name>> {
  const call = callHost as (name: Name, payload: unknown) => Promise<unknown>
  const answer = hostId
    ? withClient(hostId, (client) => client.callRemoteProcedure<string>(name, payload))
    : call(name, payload)
  return answer as Promise<ProcedureResult<Name>>
}
