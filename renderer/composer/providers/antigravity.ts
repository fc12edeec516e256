/*
 * Registers the glyph, utility task defaults, standard composer and config resolver for
 * `antigravity` on import, with a shared function as the resolver instead of one of its own.
 */
import {
  registerProviderConfigResolver,
  resolveApprovalPolicyAlias,
} from '../../agents/providerConfigResolvers.ts'
import { registerUtilityTaskDefaults } from '../../agents/utilityTaskDefaults.ts'
import { registerGlyph } from './shared/registerGlyph.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

registerGlyph('antigravity', 'M12 2l9 12H3zM6 18h12v3H6z')
registerUtilityTaskDefaults('antigravity', { label: 'Antigravity' })
registerStandardComposer('antigravity')
registerProviderConfigResolver('antigravity', resolveApprovalPolicyAlias)
