/*
 * Checks `globPattern` with tables of patterns and paths: matches, near misses, and patterns that
 * would take very long with backtracking. The pattern `other` comes first each time, so the tested
 * one has to work as part of a list.
 */
import { expect, it } from 'vitest'
import { globPattern } from './globPattern.ts'

it.each([
  ['**/dist', 'dist'],
  ['**/dist', 'a/b/dist/c.js'],
  ['/docs/', 'docs/a'],
  ['src/**/*.{js,t?}', 'src/a/b.ts'],
  ['a{,b}[1]{', 'a1{'],
  ['*.py[co]', 'a.pyc'],
  ['v[0-9a]', 'v7'],
  ['[]x]y', ']y'],
  ['[', '['],
])('the pattern %s matches the path %s', (pattern, path) => {
  expect(globPattern(['other', pattern])(path)).toBe(true)
})

it.each([
  ['**/dist', 'a/distant'],
  ['*.log', 'a/b.log'],
  ['src/**/*.{js,t?}', 'src/b.tsx'],
  ['*.py[!co]', 'a.pyc'],
])('the pattern %s does not match the path %s', (pattern, path) => {
  expect(globPattern(['other', pattern])(path)).toBe(false)
})

// No path contains `!`, so backtracking would try each combination, up to 3^40 for the
// alternatives, before it gave up.
it.each([
  ['alternatives', `${'{*,?,*}'.repeat(40)}!`, 'a'.repeat(100)],
  ['nested folders', `${'**/'.repeat(40)}!`, 'a/'.repeat(100)],
])('quickly rejects a long path for a pattern with many %s', (_name, pattern, path) => {
  expect(globPattern(['other', pattern])(path)).toBe(false)
})
