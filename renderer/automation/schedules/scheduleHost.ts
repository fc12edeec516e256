import type { ProcedurePayload, ProcedureResult } from '../../contracts/procedures/catalogue.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { withClient } from '../../remote/clients/withClient.ts'
import { callHost } from '../../runtime/bridge.ts'
import { adaptRemoteProcedure } from '../../runtime/routing/adapters.ts'
import type { scheduleProcedures } from '../../contracts/procedures/groups/schedules.ts'
import type { AdapterProcedureName } from '../../contracts/procedures/routes.ts'

/** The connection key of the paired host whose schedules are shown. Undefined for this window's own host. */
export type ScheduleHostKey = string | undefined

type Name = keyof typeof scheduleProcedures & AdapterProcedureName

export function callScheduleProcedure<Called extends Name>(
  hostKey: ScheduleHostKey,
  name: Called,
  payload: ProcedurePayload<Called>,
): Promise<ProcedureResult<Called>> {
  const answer = hostKey
    ? withClient(hostKey, (client) => adaptRemoteProcedure(client, name, payload as Record<string, unknown>))
    : (callHost as (name: Name, payload: unknown) => Promise<unknown>)(name, payload)
  return answer as Promise<ProcedureResult<Called>>
}

type Row = Pick<Project, 'id' | 'remoteId' | 'remoteServerId'>

export function rowsOfHost<Listed extends Row>(rows: readonly Listed[], hostKey: ScheduleHostKey): Listed[] {
  return rows.filter(({ remoteServerId }) => (remoteServerId || undefined) === hostKey)
}

/** Returns the id of a project or thread on its host, as used in schedules and runs. */
export const idOnHost = ({ id, remoteId, remoteServerId }: Row): string => (remoteServerId && remoteId) || id
