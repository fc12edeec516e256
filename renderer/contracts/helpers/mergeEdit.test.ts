/*
 * Checks how an edit is combined with a newer value, first by member and then by list entry.
 */
import { expect, it } from 'vitest'
import { mergeEdit } from './mergeEdit.ts'

// `tools` is a new list with equal content, so it counts as unedited and the latest one wins.
// `gone` wasn't edited either, so its removal stands.
it('merges an edit with fields that others have changed, added or removed', () => {
  const opened = { name: 'a', text: 'b', tools: ['x'], gone: 1 }
  const edited = { ...opened, name: 'mine', tools: ['x'] }
  const latest = { name: 'theirs', text: 'theirs', tools: ['x', 'y'], more: 2 } as unknown as typeof opened
  expect(mergeEdit(opened, edited, latest)).toEqual({
    name: 'mine',
    text: 'theirs',
    tools: ['x', 'y'],
    more: 2,
  })
})

it('keeps the entries that others have added to a list of records', () => {
  // The edit doesn't touch `b`, which the latest list no longer has, so the merge must not bring
  // it back.
  const [scout, builder] = [
    { id: 's', task: 'Look' },
    { id: 'b', task: 'Build' },
  ]
  const merged = mergeEdit(
    { roles: [scout, builder] },
    { roles: [{ ...scout, task: 'Look twice' }, builder] },
    { roles: [scout, { id: 'r', task: 'Review' }] },
  )
  expect(merged).toEqual({
    roles: [
      { id: 's', task: 'Look twice' },
      { id: 'r', task: 'Review' },
    ],
  })
})
