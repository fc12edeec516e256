import { registerUtilityTaskDefaults } from '../../agents/utilityTaskDefaults.ts'
import { registerGlyph } from './shared/registerGlyph.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

registerGlyph('pi', 'M11 13V4a9 9 0 1 0 9 9z', 'M13.5 10.5v-9a9 9 0 0 1 9 9z')
registerUtilityTaskDefaults('pi', { label: 'Pi' })
registerStandardComposer('pi', () => [])
