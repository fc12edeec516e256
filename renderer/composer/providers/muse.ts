import { builtInSlashCommands, makeSlashCommand, resolveBuiltInSlashAction } from '../builtInSlashCommands.ts'
import { buildDefaultComposerControls } from '../controls/builders.ts'
import { registerProviderComposerControls, registerProviderSlashCommands } from '../registries.ts'
import { msg } from '../../frame/text/t.ts'
import { registerUtilityTaskDefaults } from '../../agents/utilityTaskDefaults.ts'
import { registerGlyph } from './shared/registerGlyph.ts'

registerGlyph('muse', 'M3 21v-9a9 9 0 0 1 18 0v9h-5v-9a4 4 0 0 0-8 0v9z')
registerUtilityTaskDefaults('muse', {
  label: 'Muse Code',
  hint: 'Muse Spark 1.3',
  model: 'muse-spark-1.3',
  effort: 'high',
})
registerProviderComposerControls('muse', buildDefaultComposerControls)
registerProviderSlashCommands('muse', {
  buildCommands: (offer) =>
    builtInSlashCommands(offer, [
      makeSlashCommand('compact', msg('Summarise the conversation to free up context')),
      makeSlashCommand('goal', msg('Set a goal for this thread')),
    ]).filter(({ id }) => !['plan', 'agent', 'fast'].includes(id)),
  resolveLocalAction(text) {
    const action = resolveBuiltInSlashAction(text)
    return action?.kind === 'open-control' ? action : undefined
  },
})
