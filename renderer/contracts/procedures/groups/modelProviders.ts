import * as z from 'zod'
import { flag, nonEmpty, text } from '../../kit.ts'
import { AgentEnvironmentSchema } from '../../records/agents/agentEnvironment.ts'
import { ConfiguredModelProviderSchema, ModelProviderSchema } from '../../records/agents/modelProvider.ts'
import { defineProcedureGroup } from '../define.ts'
import { operates } from '../remoteRoute.ts'

export const modelProviderProcedures = defineProcedureGroup('supervisor', {
  manageModelProviders: {
    payload: () => {
      const target = { agentKind: nonEmpty, env: AgentEnvironmentSchema }
      /**
       * The revision of the list of providers that the client last read. A change that is based on an older
       * list fails.
       */
      const revision = nonEmpty
      return z.discriminatedUnion('action', [
        z.object({ ...target, action: z.literal('list') }),
        z.object({
          ...target,
          action: z.literal('save'),
          create: flag,
          revision,
          provider: ModelProviderSchema,
          /** If absent, the stored API key is kept. */
          apiKey: nonEmpty.optional(),
        }),
        z.object({ ...target, action: z.literal('remove'), revision, providerId: nonEmpty }),
      ])
    },
    result: () =>
      z.discriminatedUnion('ok', [
        z.object({
          ok: z.literal(true),
          providers: z.array(ConfiguredModelProviderSchema),
          /** The known providers that the user can add. */
          catalog: z.array(z.object({ id: nonEmpty, name: text, baseURL: text.optional() })),
          revision: nonEmpty,
        }),
        /** Why the call failed: `conflict`, `credential`, or another reason. */
        z.object({ ok: z.literal(false), reason: text }),
      ]),
    remote: operates('desktop', { mutation: true }),
  },
})
