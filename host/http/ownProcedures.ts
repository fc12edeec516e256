import { procedureDescriptor } from '../../renderer/contracts/procedures/catalogue.ts'
import { SCOPES } from '../../renderer/contracts/wire/scopes.ts'
import { workFor } from './askingDevice.ts'
import { notFound } from './hostError.ts'
import type { Procedure } from './procedure.ts'
import type { Session } from './session.ts'

/** Calls the host's procedures from within its own process. */
export type OwnProcedures = {
  has(name: string): boolean
  /** Calls a procedure, and validates the payload like that of a client's request. */
  call(name: string, payload: unknown, signal?: AbortSignal): Promise<unknown>
}

/** Code in this process can access all data of the host anyway, so it gets every scope. */
const OWNER: Session = { id: 'desktop', scopes: SCOPES, expiresAt: Infinity, isWindow: true }

export function createOwnProcedures(procedures: ReadonlyMap<string, Procedure>): OwnProcedures {
  return {
    has: (name) => procedures.has(name),
    async call(name, payload, signal = new AbortController().signal) {
      const row = procedures.get(name)
      if (!row) throw notFound(`This host doesn't support "${name}".`)
      const valid = procedureDescriptor(name)!.payloadSchema.parse(payload)
      return workFor(OWNER, () => row.handle(valid, { session: OWNER, signal }))
    },
  }
}
