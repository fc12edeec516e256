/*
 * Checks which save requests the two forms in the schema's union accept, using `safeParse` so that
 * a refusal is a result to compare, not an exception.
 */
import { expect, it } from 'vitest'
import { ProjectNotesSaveSchema } from './projectNotes.ts'

const content = { doc: { type: 'doc', content: [null] }, todos: [] }
const guarded = { projectId: 'p', baseRevision: 'r1', replacement: content }

it.each([
  ['over a known revision', guarded],
  ['without an earlier revision', { ...guarded, baseRevision: null }],
  ['without revisions, as older clients do', { projectId: 'p', ...content, updatedAt: 'now' }],
])('project notes can be saved %s', (_name, save) => {
  expect(ProjectNotesSaveSchema.safeParse(save).success).toBe(true)
})

it.each([
  ['over a revision id that is too long', { ...guarded, baseRevision: 'r'.repeat(129) }],
  ['with additional fields', { ...guarded, replacement: { ...content, updatedAt: 'now' } }],
  ['with a document that is not JSON', { ...guarded, replacement: { ...content, doc: () => 1 } }],
])("project notes can't be saved %s", (_name, save) => {
  expect(ProjectNotesSaveSchema.safeParse(save).success).toBe(false)
})
