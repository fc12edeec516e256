import * as z from 'zod'
import { flag } from '../../kit.ts'
import { SshConnectionSchema, type SshMachine } from '../../records/hosts/sshConnection.ts'
import { defineProcedureGroup, unchecked } from '../define.ts'

export const sshProcedures = defineProcedureGroup('main-local', {
  /** Lists the hosts in the user's SSH configuration. */
  sshDiscoverHosts: { result: unchecked<{ alias: string }[]>() },
  sshConnect: {
    payload: () =>
      z.object({
        connection: SshConnectionSchema,
        issuePairingCredential: flag.optional(),
        /** Replaces the host program that was installed on the other machine. This stops its agents. */
        replacesHost: flag.optional(),
        /**
         * Set if the user didn't ask for this connection. If the other machine refuses it, the host doesn't
         * try again soon.
         */
        isAutomatic: flag.optional(),
      }),
    result: unchecked<SshMachine>(),
  },
  sshDisconnect: { payload: () => z.object({ connectionId: z.uuid() }) },
})
