import { buildDefaultComposerControls } from '../controls/builders.ts'
import { t } from '../../frame/text/t.ts'
import { registerUtilityTaskDefaults } from '../../agents/utilityTaskDefaults.ts'
import { relabelPolicies } from './shared/permissionControls.ts'
import { registerGlyph } from './shared/registerGlyph.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

registerGlyph('kimi', 'M12 2l10 7.5L18 21H6L2 9.5zm0 5.5l-5 3.75L9 17h6l2-5.75z')
registerUtilityTaskDefaults('kimi', {
  label: 'Kimi Code',
  hint: 'K2.7 Coding',
  model: 'kimi-code/kimi-for-coding',
})
registerStandardComposer('kimi', (context) => {
  const labels = { auto: t('Auto'), yolo: t('Full access'), never: t('Full access') }
  return buildDefaultComposerControls({
    ...context,
    capabilities: relabelPolicies(context.capabilities, labels),
  })
})
