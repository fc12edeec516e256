/*
 * Declares the removal of one stored credential, selected by agent, environment and credential id,
 * and marks it as a mutation for calls to another desktop.
 */
import * as z from 'zod'
import { nonEmpty } from '../../kit.ts'
import { AgentEnvironmentSchema } from '../../records/agents/agentEnvironment.ts'
import { defineProcedureGroup } from '../define.ts'
import { operates } from '../remoteRoute.ts'

export const agentCredentialProcedures = defineProcedureGroup('supervisor', {
  /** Removes the credentials that an agent has stored for one model provider. */
  manageAgentCredentials: {
    payload: () =>
      z.object({
        agentKind: nonEmpty,
        env: AgentEnvironmentSchema,
        action: z.literal('remove'),
        credentialId: nonEmpty,
      }),
    // An empty object is still a value, whereas `VOID_RESULT` refuses every value.
    result: () => z.object({}),
    remote: operates('desktop', { mutation: true }),
  },
})
