import { procedureDescriptor } from '../../renderer/contracts/procedures/catalogue.ts'
import { SCOPES } from '../../renderer/contracts/wire/scopes.ts'
import { notFound } from './hostError.ts'
import type { Procedure } from './procedure.ts'
import type { Session } from './session.ts'

/** The host's rows for callers in its own process. */
export type OwnProcedures = {
  has(name: string): boolean
  /** Checks the payload as a request's is checked. */
  call(name: string, payload: unknown, signal?: AbortSignal): Promise<unknown>
}

/** Whoever runs in this process owns the machine's data anyway. */
const OWNER: Session = { id: 'desktop', scopes: SCOPES, expiresAt: Infinity }

export function createOwnProcedures(procedures: ReadonlyMap<string, Procedure>): OwnProcedures {
  return {
    has: (name) => procedures.has(name),
    async call(name, payload, signal = new AbortController().signal) {
      const row = procedures.get(name)
      if (!row) throw notFound(`This host does not offer "${name}".`)
      return row.handle(procedureDescriptor(name)!.payloadSchema.parse(payload), { session: OWNER, signal })
    },
  }
}
