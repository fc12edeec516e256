import { buildDefaultComposerControls } from '../controls/builders.ts'
import { t } from '../../frame/text/t.ts'
import { relabelPolicies } from './shared/permissionControls.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

// Only the practice agent has translated names. Other agents' modes keep their original names.
registerStandardComposer('acp-generic:practice', (context) => {
  const labels = { ask: t('Ask first'), bypass: t('Full access') }
  return buildDefaultComposerControls({
    ...context,
    capabilities: relabelPolicies(context.capabilities, labels),
  })
})
