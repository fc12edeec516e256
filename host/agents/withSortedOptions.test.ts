/*
 * Checks sortOptions by writing each request as compact id:kind words, sorting the parsed options
 * and comparing the joined ids. The last case pins that options of equal kind keep their given
 * order, c a b.
 */
import { expect, it } from 'vitest'
import { sortOptions } from './withSortedOptions.ts'

it.each([
  ['Claude in its automatic mode', 'no:reject_once yes:allow_once', 'yes no'],
  ['Gemini', 'session:allow_always once:allow_once no:reject_once', 'once session no'],
  ['options of the same kind', 'c:allow_once a:allow_once b:allow_once', 'c a b'],
])('sorts the answers to a permission request (%s): $2', (_, given, order) => {
  const options = given.split(' ').map((option) => {
    const [optionId, kind] = option.split(':') as [string, 'allow_once']
    return { optionId, name: optionId, kind }
  })
  expect(
    sortOptions(options)
      .map(({ optionId }) => optionId)
      .join(' '),
  ).toBe(order)
})
