import { Bot } from 'lucide-react'
import { createElement } from 'react'
import { isMenuControl } from '../controls/controlFacts.ts'
import { t } from '../../frame/text/t.ts'
import { registerUtilityTaskDefaults } from '../../agents/utilityTaskDefaults.ts'
import { fullAccessControls, planModeControls } from './shared/permissionControls.ts'
import { registerGlyph } from './shared/registerGlyph.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

registerGlyph('opencode', 'M3 3h18v3H6v12h15v3H3z', 'M11.5 12a3.5 3.5 0 1 0 7 0 3.5 3.5 0 1 0-7 0z')
registerUtilityTaskDefaults('opencode', { label: 'OpenCode' })
registerStandardComposer('opencode', (context) => [
  ...planModeControls(context),
  ...fullAccessControls(context, 'yolo').map((control) =>
    // What OpenCode calls modes are agents, each with its own permissions, so label the control accordingly.
    isMenuControl(control) ? { ...control, icon: createElement(Bot), placeholder: t('Agent') } : control,
  ),
])
