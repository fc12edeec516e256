import { expect, it } from 'vitest'
import { buildExcludePatternRows, type ExcludeMap, withoutExcludePattern } from './excludePatterns.ts'

const baseline = { dist: true, off: false }
const listed = (value: ExcludeMap) =>
  buildExcludePatternRows(baseline, value).map(({ pattern, inherited }) =>
    inherited ? `(${pattern})` : pattern,
  )

it('lists the locked exclude pattern once, whatever is stored for it, and no disabled ones', () => {
  expect(listed({ own: true, '**/.git': false, other: false })).toEqual(['(**/.git)', '(dist)', 'own'])
})

it.each([[{ dist: true }], [{}]])('removes an inherited exclude pattern in one step from %j', (value) => {
  expect(listed(withoutExcludePattern(baseline, value, 'dist'))).toEqual(['(**/.git)'])
})
