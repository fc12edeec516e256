import { HexVoiceRequestSchema, HexVoiceResultSchema } from '../../records/hexVoice.ts'
import { defineProcedureGroup } from '../define.ts'

export const hexVoiceProcedures = defineProcedureGroup('supervisor', {
  hexVoice: { payload: HexVoiceRequestSchema, result: HexVoiceResultSchema },
})
