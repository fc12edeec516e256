import type {
  CallableName,
  ProcedurePayload,
  ProcedureResult,
} from '../../renderer/contracts/procedures/catalogue.ts'
import type { Session } from './session.ts'

/**
 * One named procedure of the catalogue, as `/api/git/call` or the desktop shell runs it. The catalogue tells its
 * permission, checks its payload and types both ends, so a row is only a name and what to do. A row without a
 * route is for this machine's desktop windows alone.
 */
export type Procedure = {
  name: CallableName
  handle(payload: unknown, call: ProcedureCall): unknown
}

export type ProcedureCall = {
  session: Session
  /** Aborts when the client goes away. */
  signal: AbortSignal
}

export function procedure<Name extends CallableName>(
  name: Name,
  handle: (
    payload: ProcedurePayload<Name>,
    call: ProcedureCall,
  ) => ProcedureResult<Name> | Promise<ProcedureResult<Name>>,
): Procedure {
  return { name, handle: handle as Procedure['handle'] }
}
