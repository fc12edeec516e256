/*
 * Checks which exclude patterns are listed after inherited and stored values are merged, and that
 * one removal is enough for an inherited pattern.
 */
import { expect, it } from 'vitest'
import { buildExcludePatternRows, type ExcludeMap, withoutExcludePattern } from './excludePatterns.ts'

/**
 * `off` is false, so it never gets a row.
 */
const baseline = { dist: true, off: false }
/**
 * Parentheses mark inherited patterns.
 */
const listed = (value: ExcludeMap) =>
  buildExcludePatternRows(baseline, value).map(({ pattern, inherited }) =>
    inherited ? `(${pattern})` : pattern,
  )

it('lists a locked exclude pattern even if it is stored as disabled, and hides other disabled ones', () => {
  expect(listed({ own: true, '**/.git': false, other: false })).toEqual(['(**/.git)', '(dist)', 'own'])
})

it.each([[{ dist: true }], [{}]])(
  'removes an inherited exclude pattern at the first attempt if the stored patterns are %j',
  (value) => {
    // Both cases must end with `dist: false`. Deleting the key would bring the inherited row back.
    expect(listed(withoutExcludePattern(baseline, value, 'dist'))).toEqual(['(**/.git)'])
  },
)
