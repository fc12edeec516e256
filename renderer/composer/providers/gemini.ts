import { commitGenTask, conflictResolverTask, titleTask } from '../../agents/utilityTaskDefaults.ts'
import { registerGlyph } from './shared/registerGlyph.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

registerGlyph(
  'gemini',
  'M2 8a6 6 0 1 0 12 0A6 6 0 1 0 2 8zm2.5 0a3.5 3.5 0 1 0 7 0 3.5 3.5 0 1 0-7 0zm7.5 9a5 5 0 1 0 10 0 5 5 0 1 0-10 0z',
)
registerStandardComposer('gemini')
titleTask.register('gemini', { label: 'Gemini', hint: '3.1 Flash Lite', model: 'gemini-3.1-flash-lite' })
commitGenTask.register('gemini', { label: 'Gemini', hint: '3 Flash', model: 'gemini-3-flash' })
conflictResolverTask.register('gemini', { label: 'Gemini', hint: '3.1 Pro', model: 'gemini-3.1-pro-preview' })
