import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'
import { defineProcedureGroup } from '../define.ts'
import { manages } from '../remoteRoute.ts'

/** A conversation that an agent had outside this program. */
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
        /** Asks the agents anew, whatever they have just said. */
        fresh: flag.optional(),
      }),
    result: () =>
      z.object({
        sessions: z.array(ImportableSessionSchema),
        facets: z.object({ agentKinds: z.array(text), folders: z.array(text) }),
        truncated: flag,
        /** The kinds of agents that could not be asked, or gave no answer. */
        unlisted: z.array(text).optional(),
        /** A newer listing took this one's place; it means nothing. */
        superseded: z.literal(true).optional(),
      }),
    remote: manages('desktop'),
  },
  importSessionTranscript: {
    payload: () => z.object({ agentKind: nonEmpty, providerSessionId: nonEmpty, path: nonEmpty }),
  },
})
