import { expect, it } from 'vitest'
import { ProjectNotesSaveSchema } from './projectNotes.ts'

const content = { doc: { type: 'doc', content: [null] }, todos: [] }
const guarded = { projectId: 'p', baseRevision: 'r1', replacement: content }

it.each<[string, object, boolean]>([
  ['over a known revision', guarded, true],
  ['over nothing', { ...guarded, baseRevision: null }, true],
  ['without a guard, as older clients do', { projectId: 'p', ...content, updatedAt: 'now' }, true],
  ['over a revision of 129 characters', { ...guarded, baseRevision: 'r'.repeat(129) }, false],
  ['with more than notes', { ...guarded, replacement: { ...content, updatedAt: 'now' } }, false],
  ['of a document that is no JSON', { ...guarded, replacement: { ...content, doc: () => 1 } }, false],
])('checks whether project notes can be saved %s', (_name, save, valid) => {
  expect(ProjectNotesSaveSchema.safeParse(save).success).toBe(valid)
})
