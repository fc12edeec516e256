import { registerUtilityTaskDefaults } from '../../agents/utilityTaskDefaults.ts'
import { registerGlyph } from './shared/registerGlyph.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

registerGlyph('fx', 'M3 4l9 7 9-7v16l-9-7-9 7z')
registerUtilityTaskDefaults('fx', { label: 'fx' })
registerStandardComposer('fx')
