import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'
import { defineProcedureGroup } from '../define.ts'
import { manages } from '../remoteRoute.ts'

/** A conversation that the user had with an agent outside this app. */
export const ImportableSessionSchema = lazy(() =>
  z.object({
    id: nonEmpty,
    agentKind: nonEmpty,
    providerSessionId: nonEmpty,
    path: nonEmpty,
    cwd: text.optional(),
    startedAt: text.optional(),
    updatedAt: text,
    preview: text,
    title: nonEmpty.optional(),
    model: nonEmpty.optional(),
    cwdExists: flag,
  }),
)
export type ImportableSession = z.infer<typeof ImportableSessionSchema>

export const sessionImportProcedures = defineProcedureGroup('supervisor', {
  listImportableSessions: {
    payload: () =>
      z.object({
        agentKind: nonEmpty.optional(),
        cwd: nonEmpty.optional(),
        query: nonEmpty.optional(),
        /** Bypasses the cache and asks the agents again. */
        fresh: flag.optional(),
      }),
    result: () =>
      z.object({
        sessions: z.array(ImportableSessionSchema),
        facets: z.object({ agentKinds: z.array(text), folders: z.array(text) }),
        truncated: flag,
        /**
         * Kinds of agents whose conversations are missing from the result, because the agent didn't list
         * them.
         */
        unlisted: z.array(text).optional(),
        /** Set if a newer request replaced this one. The other members are then meaningless. */
        superseded: z.literal(true).optional(),
      }),
    remote: manages('desktop'),
  },
  importSessionTranscript: {
    payload: () => z.object({ agentKind: nonEmpty, providerSessionId: nonEmpty, path: nonEmpty }),
  },
})
