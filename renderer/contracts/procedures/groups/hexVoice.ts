import { HexVoiceRequestSchema, HexVoiceResultSchema } from '../../records/hosts/hexVoice.ts'
import { defineProcedureGroup } from '../define.ts'

export const hexVoiceProcedures = defineProcedureGroup('supervisor', {
  hexVoice: { payload: HexVoiceRequestSchema, result: HexVoiceResultSchema },
})
