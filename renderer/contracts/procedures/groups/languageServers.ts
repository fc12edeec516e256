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
          /** Programs that come with the project and wait until the user has allowed them (`gitAllowPrograms`). */
          heldPrograms: z.array(z.string()).optional(),
        })
        // Earlier hosts answer nothing.
        .optional(),
    remote: operates('projectLocation'),
  },
  lspStop: { payload: () => z.custom<{ sessionId: string }>() },
  /** Answers a request with the server's result. The host frames the message and gives it an id of its own. */
  lspSendMessage: { payload: () => z.custom<{ sessionId: string; message: object }>() },
})
