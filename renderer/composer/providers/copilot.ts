/*
 * Registers Copilot's icon, utility-task label and composer on import, without a callback for
 * controls of its own.
 */
import { registerUtilityTaskDefaults } from '../../agents/utilityTaskDefaults.ts'
import { registerGlyph } from './shared/registerGlyph.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

registerGlyph('copilot', 'M12 2l9 7v4l-9-7-9 7V9zm0 9l9 7v4l-9-7-9 7v-4z')
registerUtilityTaskDefaults('copilot', { label: 'Copilot' })
registerStandardComposer('copilot')
