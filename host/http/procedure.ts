import type {
  CallableName,
  ProcedurePayload,
  ProcedureResult,
} from '../../renderer/contracts/procedures/catalogue.ts'
import type { Session } from './session.ts'

/**
 * The implementation of one procedure in the catalogue, called through `/api/git/call` or by the desktop
 * shell. The catalogue defines its scope, payload schema and types. Procedures without a remote route are
 * only available to the desktop windows on this machine.
 */
export type Procedure = {
  name: CallableName
  handle(payload: unknown, call: ProcedureCall): unknown
}

export type ProcedureCall = {
  session: Session
  /** Aborts when the client disconnects. */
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
