import type { ProcedurePayload, ProcedureResult } from '../../renderer/contracts/procedures/catalogue.ts'
import type { RoutedProcedureName } from '../../renderer/contracts/procedures/routes.ts'
import type { Session } from './session.ts'

/**
 * One named procedure of the catalogue, as `/api/git/call` runs it. Scope, payload and result are checked
 * against the catalogue, so a row is only a name and what to do. A procedure without a result returns nothing.
 */
export type Procedure = {
  name: string
  handle(payload: unknown, call: ProcedureCall): unknown
}

export type ProcedureCall = {
  session: Session
  /** Aborts when the client goes away. */
  signal: AbortSignal
}

export function procedure<Name extends RoutedProcedureName>(
  name: Name,
  handle: (
    payload: ProcedurePayload<Name>,
    call: ProcedureCall,
  ) => ProcedureResult<Name> | Promise<ProcedureResult<Name>>,
): Procedure {
  return { name, handle: handle as Procedure['handle'] }
}
