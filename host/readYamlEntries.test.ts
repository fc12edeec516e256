/*
 * Checks which values `readYamlEntries` returns for two wanted keys, and that large or malformed
 * texts don't slow it down.
 */
import { expect, it } from 'vitest'
import { readYamlEntries } from './readYamlEntries.ts'

const read = (text: string) => readYamlEntries(text, ['name', 'on'], 8000)

// Keys that weren't asked for are left out, and so is an `on` nested in `jobs`, because only the
// top level counts.
it.each([
  ['a plain text beside comments', '# hi\nname: a b # c\nother: x', { name: 'a b' }],
  ['a text over several lines', 'name: >\n  one\n\n  two\nother: x', { name: 'one\ntwo\n' }],
  ['a quoted text with a quoted key', '"on": "a\n  b"\r\nx: 1', { on: 'a b' }],
  ['a list that is not indented', 'on:\n- push\n- pull_request\njobs: {}', { on: ['push', 'pull_request'] }],
  [
    'nested objects',
    'on:\n  push: { branches: [main] }\njobs:\n  on: x',
    { on: { push: { branches: ['main'] } } },
  ],
])('reads YAML values: %s', (_name, text, fields) => {
  expect(read(text)).toEqual({ fields, hasFault: false })
})

it.each([
  ['brackets', '['],
  ['nested keys', 'a: '],
  ['lists', '- '],
  ['keys', 'k: 1\n'],
  ['syntax errors', '}\n'],
  ['escape sequences', '"\\x'],
])('quickly reads half a megabyte of %s', (_name, piece) => {
  // `repeat` drops the fraction, so a piece of three characters is repeated 166,666 times.
  const bulk = piece.repeat(500_000 / piece.length)
  const start = performance.now()
  // The last text stays below the 8000 passed in `read`, while the others far exceed it.
  for (const text of [`name: ${bulk}`, `on:\n  ${bulk}`, bulk, `name: ${bulk.slice(0, 7000)}`]) read(text)
  expect(performance.now() - start).toBeLessThan(2000)
})
