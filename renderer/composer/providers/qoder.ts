import { registerUtilityTaskDefaults } from '../../agents/utilityTaskDefaults.ts'
import { registerGlyph } from './shared/registerGlyph.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

registerGlyph('qoder', 'M3 3h8v8H3zm10 0h8v8h-8zM3 13h8v8H3zM13 17a4 4 0 1 0 8 0 4 4 0 1 0-8 0z')
registerUtilityTaskDefaults('qoder', { label: 'Qoder', hint: 'Auto', model: 'auto' })
registerStandardComposer('qoder')
