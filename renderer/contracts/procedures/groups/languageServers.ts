import * as z from 'zod'
import { nonEmpty } from '../../kit.ts'
import { ProjectLocationSchema } from '../../records/projects/location.ts'
import { defineProcedureGroup } from '../define.ts'
import { operates } from '../remoteRoute.ts'

export const languageServerProcedures = defineProcedureGroup('supervisor', {
  lspStart: {
    payload: () =>
      z.object({ sessionId: nonEmpty, projectLocation: ProjectLocationSchema, languageId: nonEmpty }),
    result: () =>
      z
        .object({
          isRunning: z.boolean(),
          /** Programs of the project that won't be started until the user trusts its files (`trustFolder`). */
          heldPrograms: z.array(z.string()).optional(),
        })
        // Older hosts return nothing.
        .optional(),
    remote: operates('projectLocation'),
  },
  lspStop: { payload: () => z.custom<{ sessionId: string }>() },
  /**
   * Sends a message to the language server. If the message is a request, returns the server's result. The
   * host adds the protocol's header and replaces the message's id.
   */
  lspSendMessage: { payload: () => z.custom<{ sessionId: string; message: object }>() },
})
