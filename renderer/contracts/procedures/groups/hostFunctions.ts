import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../kit.ts'
import { ProviderUsageAnswerSchema, ProviderUsageRequestSchema } from '../../records/usage/usageSnapshot.ts'
import { defineProcedureGroup } from '../define.ts'
import { operates, reads } from '../remoteRoute.ts'

const ActionPayloadSchema = lazy(() => z.record(text, z.unknown()))

/*
 * Functions of the desktop shell rather than procedures of its catalogue: a window of an older shell lacks
 * them. Paired hosts serve them like procedures, so they need the same checks.
 */
export const hostFunctions = defineProcedureGroup('supervisor', {
  /** What the host last read; `refreshProviderUsage` reads anew. */
  getProviderUsage: {
    payload: ProviderUsageRequestSchema,
    result: ProviderUsageAnswerSchema,
    remote: reads('desktop'),
  },
  refreshProviderUsage: {
    payload: ProviderUsageRequestSchema,
    result: ProviderUsageAnswerSchema,
    remote: operates('desktop'),
  },
  listThreadSessionActions: {
    payload: () => z.object({ threadId: nonEmpty }),
    result: () => z.object({ actions: z.array(z.looseObject({ id: nonEmpty })) }),
    remote: reads('thread'),
  },
  invokeThreadSessionAction: {
    payload: () =>
      z.object({ threadId: nonEmpty, actionId: nonEmpty, payload: ActionPayloadSchema.optional() }),
    /** Depends on the action; who asked for it checks it. */
    result: ActionPayloadSchema,
    remote: operates('thread', { mutation: true }),
  },
})
