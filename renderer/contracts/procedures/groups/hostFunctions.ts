import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../kit.ts'
import { ProviderUsageAnswerSchema, ProviderUsageRequestSchema } from '../../records/usage/usageSnapshot.ts'
import { defineProcedureGroup } from '../define.ts'
import { operates, reads } from '../remoteRoute.ts'

const ActionPayloadSchema = lazy(() => z.record(text, z.unknown()))

/*
 * Functions of the desktop shell that aren't in its catalogue of procedures. Older shells lack them. Paired
 * hosts serve them like procedures, so they are validated in the same way.
 */
export const hostFunctions = defineProcedureGroup('supervisor', {
  /**
   * Returns the usage that the host already has, while `refreshProviderUsage` makes it read the usage again.
   * This host records the usage itself, so both return the same.
   */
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
    /** The result depends on the action, so the caller validates it. */
    result: ActionPayloadSchema,
    remote: operates('thread', { mutation: true }),
  },
})
