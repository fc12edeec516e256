import { procedureDescriptor } from '../../renderer/contracts/procedures/catalogue.ts'
import type { HostModule, SocketMessage } from '../hostModule.ts'
import type { Procedure } from './procedure.ts'

/*
 * Joins the procedures and socket messages of all modules. The host doesn't start if one is registered twice,
 * or if the list of procedures that it shares with clients lacks one: both are programming errors.
 */

export function joinProcedures(modules: readonly HostModule[]): ReadonlyMap<string, Procedure> {
  const procedures = new Map<string, Procedure>()
  for (const row of modules.flatMap((module) => module.procedures ?? [])) {
    if (procedures.has(row.name)) throw new Error(`Two modules answer ${row.name}`)
    if (!procedureDescriptor(row.name)) throw new Error(`The catalogue has no ${row.name}`)
    procedures.set(row.name, row)
  }
  return procedures
}

export function joinSocketMessages(modules: readonly HostModule[]): ReadonlyMap<string, SocketMessage> {
  const messages = new Map<string, SocketMessage>()
  for (const row of modules.flatMap((module) => module.socketMessages ?? [])) {
    if (messages.has(row.type)) throw new Error(`Two modules handle ${row.type}`)
    messages.set(row.type, row)
  }
  return messages
}
