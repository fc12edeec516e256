import * as z from 'zod'
import { nonEmpty, text } from '../../kit.ts'
import { ModelSelectionSchema } from '../../records/threads/threadConfig.ts'
import { defineProcedureGroup, unchecked } from '../define.ts'

export const memoryTextProcedures = defineProcedureGroup('supervisor', {
  /**
   * Asks an agent without tools for a single answer. Used to organize what agents remember across threads.
   */
  generateMemoryText: {
    payload: () => z.object({ agentKind: nonEmpty, selection: ModelSelectionSchema, prompt: text }),
    result: unchecked<{ text: string }>(),
  },
})
