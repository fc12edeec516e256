import * as z from 'zod'
import { flag } from '../../kit.ts'
import { SshConnectionSchema, type SshMachine } from '../../records/hosts/sshConnection.ts'
import { defineProcedureGroup, unchecked } from '../define.ts'

export const sshProcedures = defineProcedureGroup('main-local', {
  /** From the user's SSH configuration. */
  sshDiscoverHosts: { result: unchecked<{ alias: string }[]>() },
  sshConnect: {
    payload: () =>
      z.object({
        connection: SshConnectionSchema,
        issuePairingCredential: flag.optional(),
        /** Replaces what this host sent there before. Agents that work there are stopped. */
        replacesHost: flag.optional(),
        /** Nobody has just asked for it: what was refused isn't tried again at once. */
        isAutomatic: flag.optional(),
      }),
    result: unchecked<SshMachine>(),
  },
  sshDisconnect: { payload: () => z.object({ connectionId: z.uuid() }) },
})
