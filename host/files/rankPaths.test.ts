/*
 * Checks which path `rankPaths` puts first for typical queries, and which weak matches it leaves
 * out.
 */
import { expect, it } from 'vitest'
import { rankPaths, toCandidate } from './rankPaths.ts'

/**
 * All queries below run against this whole list, so a new path can change the winner of an
 * existing case.
 */
const paths = [
  'docs/Überblick.md',
  'docs/cafe\u0301.md',
  'src/App.tsx',
  'img/copy (1).png',
  'Обзор.md',
  'Maße.md',
  'packages/dates/src/parseDate.js',
  'tests/parseDate.test.js',
  'orders/shipped/List view.tsx',
  'usage/reads',
  'README.md',
]

// Without capitals, `reads` scores 899 for "read" and `readme.md` 895, as the shorter rest wins.
// "READ" adds 50 to README.md, which then leads with 945.
it.each([
  ['uberb', 'docs/Überblick.md'],
  ['Überblick', 'docs/Überblick.md'],
  ['café', 'docs/cafe\u0301.md'],
  ['copy (1)', 'img/copy (1).png'],
  ['обзор', 'Обзор.md'],
  ['MASSE', 'Maße.md'],
  ['parseD', 'packages/dates/src/parseDate.js'],
  ['parse date js', 'packages/dates/src/parseDate.js'],
  ['READ', 'README.md'],
  ['read', 'usage/reads'],
  ['list orders', 'orders/shipped/List view.tsx'],
  ['list  VIEW', 'orders/shipped/List view.tsx'],
])('the first result for "%s" is %s', (query, path) => {
  const found = rankPaths(
    paths.map((each) => toCandidate(each, 'file')),
    query,
    1,
  )
  expect(found).toMatchObject([{ path, type: 'file' }])
})

it("doesn't match several words whose letters are scattered over a long path", () => {
  const long = toCandidate('packages/theme/settings/declarations/themes.test.ts', 'file')
  expect(rankPaths([long], 'pkgthm', 1)).toEqual([long])
  expect(rankPaths([long], 'get data set', 1)).toEqual([])
})

// "term" starts the name `terminal.ts`, which scores 893. In `src/theme/form.ts` its letters are
// spread with 6 others between them, which gives 394, below the 400 of whole matches.
it('leaves out matches with scattered letters if another path contains the exact query', () => {
  const [terminal, theme] = ['src/terminal.ts', 'src/theme/form.ts'].map((path) => toCandidate(path, 'file'))
  expect(rankPaths([theme!, terminal!], 'term', 9)).toEqual([terminal])
  expect(rankPaths([theme!], 'term', 9)).toEqual([theme])
})
