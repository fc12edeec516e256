import type {
  CallableName,
  ProcedurePayload,
  ProcedureResult,
} from '../../renderer/contracts/procedures/catalogue.ts'
import type { Session } from './session.ts'

/**
 * The implementation of a procedure, which clients call through `/api/git/call`, and the desktop shell
 * directly. Its scope, payload schema and types are in the list that the host shares with clients. Procedures
 * without a remote route are only available to the desktop windows on this machine.
 */
export type Procedure = {
  name: CallableName
  handle(payload: unknown, call: ProcedureCall): unknown
}

export type ProcedureCall = {
  session: Session
  /** Aborts when the client disconnects, unless it can fetch the result later. */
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
