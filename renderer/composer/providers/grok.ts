import { registerUtilityTaskDefaults } from '../../agents/utilityTaskDefaults.ts'
import { fullAccessControls } from './shared/permissionControls.ts'
import { registerGlyph } from './shared/registerGlyph.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

registerGlyph('grok', 'M3 21v-8A10 10 0 0 1 13 3h8v8a10 10 0 0 1-10 10zM9 12a3 3 0 1 0 6 0 3 3 0 1 0-6 0z')
registerUtilityTaskDefaults('grok', { label: 'Grok', hint: 'Grok 4.5', model: 'grok-4.5' })
registerStandardComposer('grok', (context) => {
  const { approvalPolicies, bypassPermissions } = context.capabilities
  return approvalPolicies.length > 0
    ? fullAccessControls(context, bypassPermissions?.approvalPolicy ?? 'bypassPermissions')
    : []
})
