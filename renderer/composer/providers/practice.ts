import { buildDefaultComposerControls } from '../controls/builders.ts'
import { t } from '../../frame/text/t.ts'
import { relabelPolicies } from './shared/permissionControls.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

// Translate the permission levels of the practice agent, which is part of this app. Those of other
// `acp-generic` agents keep their original names.
registerStandardComposer('acp-generic:practice', (context) => {
  const labels = { ask: t('Ask first'), bypass: t('Full access') }
  return buildDefaultComposerControls({
    ...context,
    capabilities: relabelPolicies(context.capabilities, labels),
  })
})
