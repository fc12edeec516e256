/*
 * Declares one supervisor procedure, pairing its request and result schemas with a remote route
 * that operates on the desktop as a mutation.
 */
import { HexVoiceRequestSchema, HexVoiceResultSchema } from '../../records/hosts/hexVoice.ts'
import { defineProcedureGroup } from '../define.ts'
import { operates } from '../remoteRoute.ts'

export const hexVoiceProcedures = defineProcedureGroup('supervisor', {
  hexVoice: {
    payload: HexVoiceRequestSchema,
    result: HexVoiceResultSchema,
    remote: operates('desktop', { mutation: true }),
  },
})
