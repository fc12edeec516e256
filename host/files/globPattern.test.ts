import { expect, it } from 'vitest'
import { globPattern } from './globPattern.ts'

it.each([
  ['**/dist', 'dist', true],
  ['**/dist', 'a/b/dist/c.js', true],
  ['**/dist', 'a/distant', false],
  ['/docs/', 'docs/a', true],
  ['*.log', 'a/b.log', false],
  ['src/**/*.{js,t?}', 'src/a/b.ts', true],
  ['src/**/*.{js,t?}', 'src/b.tsx', false],
  ['a{,b}[1]{', 'a1{', true],
  ['*.py[co]', 'a.pyc', true],
  ['*.py[!co]', 'a.pyc', false],
  ['v[0-9a]', 'v7', true],
  ['[]x]y', ']y', true],
  ['[', '[', true],
  [`${'{*,?,*}'.repeat(40)}!`, 'a'.repeat(100), false],
  [`${'**/'.repeat(40)}!`, 'a/'.repeat(100), false],
])('the pattern %s matches the path %s: %s', (pattern, path, fits) => {
  expect(globPattern(['other', pattern])(path)).toBe(fits)
})
