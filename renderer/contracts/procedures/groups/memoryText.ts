import * as z from 'zod'
import { nonEmpty, text } from '../../kit.ts'
import { ModelSelectionSchema } from '../../records/threads/threadConfig.ts'
import { defineProcedureGroup, unchecked } from '../define.ts'

export const memoryTextProcedures = defineProcedureGroup('supervisor', {
  /** One answer of an agent without tools, by which the shell keeps its memory in order. */
  generateMemoryText: {
    payload: () => z.object({ agentKind: nonEmpty, selection: ModelSelectionSchema, prompt: text }),
    result: unchecked<{ text: string }>(),
  },
})
