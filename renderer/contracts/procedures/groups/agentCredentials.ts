import * as z from 'zod'
import { nonEmpty } from '../../kit.ts'
import { AgentEnvironmentSchema } from '../../records/agents/agentEnvironment.ts'
import { defineProcedureGroup } from '../define.ts'
import { operates } from '../remoteRoute.ts'

export const agentCredentialProcedures = defineProcedureGroup('supervisor', {
  /** Signs an agent out of one of the model providers that it keeps credentials for. */
  manageAgentCredentials: {
    payload: () =>
      z.object({
        agentKind: nonEmpty,
        env: AgentEnvironmentSchema,
        action: z.literal('remove'),
        credentialId: nonEmpty,
      }),
    result: () => z.object({}),
    remote: operates('desktop', { mutation: true }),
  },
})
