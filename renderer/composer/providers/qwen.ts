import { registerUtilityTaskDefaults } from '../../agents/utilityTaskDefaults.ts'
import { registerGlyph } from './shared/registerGlyph.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

registerGlyph(
  'qwen',
  'M7.5 6.5a4.5 4.5 0 1 0 9 0 4.5 4.5 0 1 0-9 0zM1.5 17a4.5 4.5 0 1 0 9 0 4.5 4.5 0 1 0-9 0zM13.5 17a4.5 4.5 0 1 0 9 0 4.5 4.5 0 1 0-9 0z',
)
registerUtilityTaskDefaults('qwen', { label: 'Qwen', hint: '3.8 Max', model: 'qwen3.8-max' })
registerStandardComposer('qwen')
