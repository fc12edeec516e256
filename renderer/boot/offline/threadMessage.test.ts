import { expect, it } from 'vitest'
import { resolveOwnPath } from './threadMessage.ts'

const origin = 'https://desk.test'

it.each([
  ['/thread/a%20b', `${origin}/thread/a%20b`],
  ['/', `${origin}/`],
  ['//evil.test', undefined],
  ['/\\evil.test', undefined],
  ['/\t/evil.test', undefined],
  ['https://desk.test/', undefined],
  ['/thread?next=//evil.test', undefined],
  ['/thread#a', undefined],
  [undefined, undefined],
])('resolves the path %j to %j', (path, expected) => {
  expect(resolveOwnPath(path, origin)).toBe(expected)
})
