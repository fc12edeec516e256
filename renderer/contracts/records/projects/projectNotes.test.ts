import { expect, it } from 'vitest'
import { ProjectNotesSaveSchema } from './projectNotes.ts'

const content = { doc: { type: 'doc', content: [null] }, todos: [] }
const guarded = { projectId: 'p', baseRevision: 'r1', replacement: content }

it.each<[string, object, boolean]>([
  ['over a known revision', guarded, true],
  ['without an earlier revision', { ...guarded, baseRevision: null }, true],
  ['without revisions, as older clients do', { projectId: 'p', ...content, updatedAt: 'now' }, true],
  ['over a revision id that is too long', { ...guarded, baseRevision: 'r'.repeat(129) }, false],
  ['with additional fields', { ...guarded, replacement: { ...content, updatedAt: 'now' } }, false],
  ['with a document that is not JSON', { ...guarded, replacement: { ...content, doc: () => 1 } }, false],
])('project notes can be saved %s: $2', (_name, save, valid) => {
  expect(ProjectNotesSaveSchema.safeParse(save).success).toBe(valid)
})
