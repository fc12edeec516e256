import { expect, it } from 'vitest'
import { rankPaths } from './rankPaths.ts'

const paths = [
  'docs/Überblick.md',
  'docs/cafe\u0301.md',
  'src/App.tsx',
  'img/copy (1).png',
  'Обзор.md',
  'Maße.md',
  'packages/dates/src/parseDate.js',
  'tests/parseDate.test.js',
]

it.each([
  ['uberb', 'docs/Überblick.md'],
  ['Überblick', 'docs/Überblick.md'],
  ['café', 'docs/cafe\u0301.md'],
  ['copy (1)', 'img/copy (1).png'],
  ['обзор', 'Обзор.md'],
  ['MASSE', 'Maße.md'],
  ['parseD', 'packages/dates/src/parseDate.js'],
])('finds a file as people type its name: %s', (query, path) => {
  const found = rankPaths(
    paths.map((each) => ({ path: each, type: 'file' })),
    query,
    1,
  )
  expect(found).toEqual([{ path, type: 'file' }])
})
