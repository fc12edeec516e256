import * as z from 'zod'
import { nonEmpty, text, textUnits } from '../../kit.ts'
import { ThreadConfigSchema } from '../../records/threads/threadConfig.ts'
import { defineProcedureGroup, VOID_RESULT } from '../define.ts'
import { operates } from '../remoteRoute.ts'

const connection = () => ({ threadId: nonEmpty, connectionId: z.uuid() })

export const threadVoiceProcedures = defineProcedureGroup('supervisor', {
  connectThreadVoice: {
    payload: () => z.object({ ...connection(), offerSdp: textUnits(1, 64_000), config: ThreadConfigSchema }),
    result: () => z.object({ answerSdp: text }),
    remote: operates('thread'),
  },
  disconnectThreadVoice: {
    payload: () => z.object(connection()),
    result: VOID_RESULT,
    remote: operates('thread'),
  },
})
