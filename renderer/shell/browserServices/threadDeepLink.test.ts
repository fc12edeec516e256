import { expect, it } from 'vitest'
import { parseThreadDeepLink } from './threadDeepLink.ts'

it.each([
  ['/thread/abc', { threadId: 'abc', homePath: '/' }],
  ['/app/thread/a%20b/', { threadId: 'a b', homePath: '/app/' }],
  ['/thread/', undefined],
  ['/thread/a/b', undefined],
  ['/threads/a', undefined],
  ['/thread/%E0%A4%A', undefined],
  [`/thread/${'a'.repeat(513)}`, undefined],
])('reads the link $0 as $1', (path, link) => {
  expect(parseThreadDeepLink(path)).toEqual(link)
})
