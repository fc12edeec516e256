/*
 * Registers Gemini's glyph, its composer and its default models for three utility tasks.
 * Everything happens as a side effect of the import, which the eager glob in `providerModules.ts`
 * triggers, and nothing is exported.
 */
import { commitGenTask, conflictResolverTask, titleTask } from '../utilityTaskDefaults.ts'
import { registerGlyph } from './shared/registerGlyph.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

registerGlyph('gemini', 'M4 6a3 3 0 0 1 6 0v12a3 3 0 0 1-6 0zm10 0a3 3 0 0 1 6 0v12a3 3 0 0 1-6 0z')
registerStandardComposer('gemini')
titleTask.register('gemini', { label: 'Gemini', hint: '3.1 Flash Lite', model: 'gemini-3.1-flash-lite' })
commitGenTask.register('gemini', { label: 'Gemini', hint: '3 Flash', model: 'gemini-3-flash' })
conflictResolverTask.register('gemini', { label: 'Gemini', hint: '3.1 Pro', model: 'gemini-3.1-pro-preview' })
