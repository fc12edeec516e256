import {
  ProcedureCatalogue,
  procedureDescriptor,
  type ProcedureInvocation,
  type ProcedureName,
} from '../../renderer/contracts/procedures/catalogue.ts'
import type { Shell } from '../shell.ts'
import { shellProcedures } from './shellProcedures.ts'

const namesByChannel = new Map(
  Object.entries(ProcedureCatalogue).map(([name, { channel }]) => [channel, name as ProcedureName]),
)

/** Calls a procedure of the desktop shell, or of the host if the shell has none with this name. */
export function invokeProcedure(
  { channel, payload }: ProcedureInvocation,
  { shell }: { shell: Shell },
): unknown {
  const name = namesByChannel.get(channel)
  if (!name) throw new Error(`Unknown host procedure "${channel}".`)
  const row = shellProcedures[name] as ((payload: unknown, shell: Shell) => unknown) | undefined
  if (row) return row(procedureDescriptor(name)!.payloadSchema.parse(payload), shell)
  if (!shell.host.procedures.has(name)) throw new Error(`Quorvane's host does not offer "${name}".`)
  return shell.host.procedures.call(name, payload)
}
