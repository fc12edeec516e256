/*
 * Checks that resolveOwnPath turns a plain path into a full URL on the given origin and returns
 * undefined for the rejected forms.
 */
import { expect, it } from 'vitest'
import { resolveOwnPath } from './threadMessage.ts'

const origin = 'https://desk.test'

it.each([
  ['/thread/a%20b', `${origin}/thread/a%20b`],
  ['/', `${origin}/`],
])('resolves the path %j to %j', (path, expected) => {
  expect(resolveOwnPath(path, origin)).toBe(expected)
})

// The URL parser reads a backslash as a slash and drops tabs, so both of those paths would lead to
// another host.
it.each([
  ['another site', '//evil.test'],
  ['another site, written with a backslash', '/\\evil.test'],
  ['another site, written with a tab', '/\t/evil.test'],
  ['a full address', 'https://desk.test/'],
  ['a query', '/thread?next=//evil.test'],
  ['a fragment', '/thread#a'],
  ['no path at all', undefined],
])('rejects as the path of a page: %s', (_name, path) => {
  expect(resolveOwnPath(path, origin)).toBeUndefined()
})
