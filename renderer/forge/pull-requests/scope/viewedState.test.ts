/*
 * Checks how viewed marks are compared while a diff is still loading, and how the number of stored
 * pull requests stays limited. The fingerprints start with `ready:` or `pending:`, followed by two
 * counts. Only the `ready:` ones end with a part for the diff itself.
 */
import { expect, it } from 'vitest'
import { absorbFingerprints, compareFingerprints, type DeviceMarks, withDeviceMarks } from './viewedState.ts'

it.each([
  ['unread if it was never marked as viewed', undefined, 'ready:1:0:a', 'unread'],
  ['viewed if its diff is the same', 'ready:1:0:a', 'ready:1:0:a', 'viewed'],
  ['changed if its diff is another', 'ready:1:0:a', 'ready:1:0:b', 'changed'],
  ['viewed if it was marked before its diff was loaded', 'pending:1:0', 'ready:1:0:a', 'viewed'],
  ['changed if the number of changed lines is another', 'pending:1:0', 'ready:2:0:a', 'changed'],
  ["viewed while its current diff isn't loaded yet", 'ready:1:0:a', 'pending:1:0', 'viewed'],
])('a file counts as %s', (_name, marked, current, state) => {
  expect(compareFingerprints(marked, current)).toBe(state)
})

it('completes the fingerprint of an unchanged viewed file once its diff has loaded', () => {
  const marks = { a: 'pending:1:0', b: 'pending:1:0' }
  const current = [
    { path: 'a', fingerprint: 'ready:1:0:x' },
    { path: 'b', fingerprint: 'ready:3:0:y' },
    { path: 'constructor', fingerprint: 'ready:1:0:z' },
  ]
  // `b` stays vague because its counts went from `1:0` to `3:0`. `constructor` isn't added,
  // because it was never marked.
  expect(absorbFingerprints(marks, current)).toEqual({ a: 'ready:1:0:x', b: 'pending:1:0' })
})

it('of more than 200 pull requests, forgets the viewed files of the one that was unused for longest', () => {
  let all: DeviceMarks = new Map()
  for (let number = 1; number <= 200; number += 1) all = withDeviceMarks(all, `pr${number}`, { a: 'x' })
  // Writing `pr1` again moves it to the end, so `pr201` pushes out `pr2` instead.
  all = withDeviceMarks(all, 'pr1', { a: 'y' })
  all = withDeviceMarks(all, 'pr201', { a: 'x' })
  expect([all.size, all.has('pr1'), all.has('pr2')]).toEqual([200, true, false])
  expect(withDeviceMarks(all, 'pr1', {}).has('pr1')).toBe(false)
})
