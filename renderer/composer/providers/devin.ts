/*
 * Registers Devin's composer, defaults, price parser, primary models and session controls on
 * import. Models labeled Fusion get special treatment: the same `isFusion` test decides which ones
 * the family selection accepts and which ones are listed as primary models.
 */
import { Crown, Users } from 'lucide-react'
import { createElement } from 'react'
import { buildDefaultComposerControls } from '../controls/builders.ts'
import { t } from '../../frame/text/t.ts'
import {
  registerModelPriceParser,
  registerProviderPrimaryModels,
} from '../../agents/menu/modelMenuRegistries.ts'
import { listModelFamilies } from '../../agents/modelFamilies.ts'
import { registerProviderConfigResolver } from '../../agents/providerConfigResolvers.ts'
import { registerProviderSessionControls } from '../../agents/session/ProviderSessionControls.tsx'
import { registerUtilityTaskDefaults } from '../../agents/utilityTaskDefaults.ts'
import { DevinSessionControls } from './devin/DevinSessionControls.tsx'
import { parseDevinPriceDescription } from './devin/parseDevinPriceDescription.ts'
import {
  buildFamilySelectionControls,
  type FamilySelectionOptions,
} from './shared/buildFamilySelectionControls.ts'
import { registerGlyph } from './shared/registerGlyph.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

const isFusion = ({ label }: { label: string }) => label === 'Fusion'

const devinFamilyOptions: FamilySelectionOptions = {
  accepts: isFusion,
  selectorLabel: (id) => (id === 'lead' ? t('Lead model') : undefined),
  selectorIcon: (id) =>
    id === 'lead' ? createElement(Crown) : id === 'sidekick' ? createElement(Users) : undefined,
  // Splits a label into model name and effort. "Foo Extra High Thinking" gives the name "Foo" and
  // the effort "xhigh". The name is matched lazily, because a greedy match would take "Foo Extra"
  // and leave only "High". Labels without a known level at the end give undefined.
  decode({ label }) {
    const [, name, level] = /^(.*?) (Low|Medium|High|Extra High|Max|Ultra)(?: Thinking)?$/i.exec(label) ?? []
    return name && level
      ? { model: { id: name, label: name }, effort: level.toLowerCase().replace('extra high', 'xhigh') }
      : undefined
  },
}

registerGlyph('devin', 'M12 1l11 11-11 11L1 12zm0 4l-7 7 7 7 7-7z')
registerUtilityTaskDefaults('devin', { label: 'Devin', hint: 'SWE-1.6 Fast', model: 'swe-1-6-fast' })
registerStandardComposer('devin', (context) => [
  ...buildDefaultComposerControls(context),
  ...buildFamilySelectionControls(context, 'devin', devinFamilyOptions),
])
// Fills in `bypass` only in the GUI and only if no approval policy is set, so an explicit choice
// is kept.
registerProviderConfigResolver('devin', ({ config, presentationMode }) =>
  presentationMode === 'gui' && !config.approvalPolicy ? { approvalPolicy: 'bypass' } : {},
)
registerModelPriceParser('devin', parseDevinPriceDescription)
// Puts `adaptive` first if the host offers it, followed by the model of each Fusion family.
registerProviderPrimaryModels('devin', (capabilities) => [
  ...capabilities.models.flatMap(({ id }) => (id === 'adaptive' ? id : [])),
  ...listModelFamilies(capabilities)
    .filter(isFusion)
    .map(({ model }) => model),
])
registerProviderSessionControls('devin', DevinSessionControls)
