import { buildModeAndPermissionControls } from '../controls/builders.ts'
import { registerUtilityTaskDefaults } from '../../agents/utilityTaskDefaults.ts'
import { registerGlyph } from './shared/registerGlyph.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

registerGlyph('factory', 'M2 21V10l7 4v-4l7 4V3h6v18z')
registerUtilityTaskDefaults('factory', { label: 'Droid', hint: 'auto', model: 'auto' })
registerStandardComposer('factory', buildModeAndPermissionControls)
