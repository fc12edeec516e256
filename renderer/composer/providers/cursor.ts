/*
 * Registers Cursor's icon, label and standard composer on import, plus a callback that derives its
 * runtimes from the agent status passed in on each call.
 */
import { registerProviderRuntimes } from '../registries.ts'
import { registerUtilityTaskDefaults } from '../../agents/utilityTaskDefaults.ts'
import { cursorRuntimes } from './cursor/cursorPackages.ts'
import { registerGlyph } from './shared/registerGlyph.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

registerGlyph('cursor', 'M6 3h12v3h-4.5v12H18v3H6v-3h4.5V6H6z')
registerUtilityTaskDefaults('cursor', { label: 'Cursor' })
registerStandardComposer('cursor')
registerProviderRuntimes('cursor', ({ agentStatus }) => cursorRuntimes(agentStatus))
