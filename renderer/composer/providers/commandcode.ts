/*
 * Registers Command Code's icon, utility-task label and composer on import, without a callback for
 * controls of its own.
 */
import { registerUtilityTaskDefaults } from '../../agents/utilityTaskDefaults.ts'
import { registerGlyph } from './shared/registerGlyph.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

registerGlyph('commandcode', 'M2 6l2-2 8 8-8 8-2-2 6-6zm11 11h9v3h-9z')
registerUtilityTaskDefaults('commandcode', { label: 'Command Code' })
registerStandardComposer('commandcode')
