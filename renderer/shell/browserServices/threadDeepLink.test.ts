/*
 * Checks how `parseThreadDeepLink` splits a path into thread id and home path, and which paths it
 * refuses.
 */
import { expect, it } from 'vitest'
import { parseThreadDeepLink } from './threadDeepLink.ts'

it.each([
  ['/thread/abc', { threadId: 'abc', homePath: '/' }],
  ['/app/thread/a%20b/', { threadId: 'a b', homePath: '/app/' }],
])('reads the link $0 as $1', (path, link) => {
  expect(parseThreadDeepLink(path)).toEqual(link)
})

// `%A` is an incomplete escape, so decoding throws. 513 characters are one more than allowed.
it.each([
  ['/thread/'],
  ['/thread/a/b'],
  ['/threads/a'],
  ['/thread/%E0%A4%A'],
  [`/thread/${'a'.repeat(513)}`],
])('$0 is no link to a thread', (path) => {
  expect(parseThreadDeepLink(path)).toBeUndefined()
})
