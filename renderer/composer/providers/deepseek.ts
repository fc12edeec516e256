/*
 * Registers DeepSeek's icon, utility-task defaults, composer, config resolver and sign-in watcher
 * on import. The composer shows the offered policy controls with two policies relabeled, while the
 * resolver changes the configuration itself.
 */
import { t } from '../../frame/text/t.ts'
import { registerProviderConfigResolver } from '../../agents/providerConfigResolvers.ts'
import { registerProviderLoginWatcher } from '../../agents/providerLoginWatchers.ts'
import { registerUtilityTaskDefaults } from '../../agents/utilityTaskDefaults.ts'
import { offeredPolicyControls, relabelPolicies } from './shared/permissionControls.ts'
import { watchSignInByPolling } from './shared/watchSignInByPolling.ts'
import { registerGlyph } from './shared/registerGlyph.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

registerGlyph('deepseek', 'M2 4h20v3H2zm4 6.5h12v3H6zm4 6.5h4v3h-4z')
registerUtilityTaskDefaults('deepseek', {
  label: 'DeepSeek Harness',
  hint: 'DeepSeek V4.1 Flash',
  model: '["deepseek-account","deepseek-flash"]',
  effort: 'low',
})
registerStandardComposer('deepseek', (context) => {
  // Built inside the callback, so `t` runs whenever the controls are built and not once at import.
  const labels = { bypassPermissions: t('Full access'), 'auto-review': t('Auto review') }
  return offeredPolicyControls({ ...context, capabilities: relabelPolicies(context.capabilities, labels) })
})
// An approval policy of `never` is replaced by `auto-review`. For other values, the empty object
// overrides nothing.
registerProviderConfigResolver('deepseek', ({ config }) =>
  config.approvalPolicy === 'never' ? { approvalPolicy: 'auto-review' } : {},
)
registerProviderLoginWatcher('deepseek', watchSignInByPolling)
