/*
 * Checks that a form draft survives changes to its stored value: each case edits only the name,
 * passes later stored values in through rerenders, and compares the final draft.
 */
import { expect, it } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { useEdit } from './useEdit.ts'

const plain = { name: 'Review', size: 1 }

it.each([
  [
    'takes over changes to fields that the user has not edited',
    [{ name: 'Review', size: 2 }],
    { name: 'Bakers', size: 2 },
  ],
  [
    'keeps an edit that was saved, and then reverted elsewhere',
    [{ name: 'Bakers', size: 1 }, plain],
    { name: 'Bakers', size: 1 },
  ],
  [
    'follows a change from elsewhere that is reverted again',
    [{ name: 'Review', size: 2 }, plain],
    { name: 'Bakers', size: 1 },
  ],
])('a form draft %s', async (_case, stored, draft) => {
  const { result, rerender, act } = await renderHook((value?: typeof plain) => useEdit(value ?? plain))
  await act(() => result.current.setDraft({ ...result.current.draft, name: 'Bakers' }))
  // Each value needs its own render, because the hook recognises a revert by comparing the new
  // value with the one before the last change.
  for (const value of stored) await rerender(value)
  expect(result.current.draft).toEqual(draft)
})
