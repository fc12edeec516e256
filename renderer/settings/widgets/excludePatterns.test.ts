import { expect, it } from 'vitest'
import { buildExcludePatternRows, type ExcludeMap, withoutExcludePattern } from './excludePatterns.ts'

const baseline = { dist: true, off: false }
const listed = (value: ExcludeMap) =>
  buildExcludePatternRows(baseline, value).map(({ pattern, inherited }) =>
    inherited ? `(${pattern})` : pattern,
  )

it('lists the locked pattern once, whatever is stored for it, and nothing that is switched off', () => {
  expect(listed({ own: true, '**/.git': false, other: false })).toEqual(['(**/.git)', '(dist)', 'own'])
})

it('removes an entry of its own first, and then switches the inherited one off', () => {
  const once = withoutExcludePattern(baseline, { dist: true }, 'dist')
  expect(listed(once)).toEqual(['(**/.git)', '(dist)'])
  expect(listed(withoutExcludePattern(baseline, once, 'dist'))).toEqual(['(**/.git)'])
})
