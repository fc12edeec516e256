import { expect, it } from 'vitest'
import { parseEnvironmentProxyPath } from './environmentPath.ts'

const traversal = { kind: 'invalid', reason: 'traversal' }

it.each([
  ['e1/proxy', { kind: 'match', environmentId: 'e1', rawChildPath: '/', rawQuery: '' }],
  ['e1/proxy/a%20b?x=1?2', { kind: 'match', environmentId: 'e1', rawChildPath: '/a%20b', rawQuery: 'x=1?2' }],
  ['e1/%2e%2E/proxy', { kind: 'invalid', reason: 'shape' }],
  ['../proxy/api', { kind: 'invalid', reason: 'shape' }],
  ['e1/proxy/..', traversal],
  ['e1/proxy/a/%2E%2E/b', traversal],
  ['e1/proxy/a/%252e%252e/b', traversal],
  ['e1/proxy//other.example', traversal],
  ['e1/proxy/a%2Fb', traversal],
  ['e1/proxy/a\\b', traversal],
  ['e1/proxy/a\nb', traversal],
])('reads the environment path %j as %j', (path, match) => {
  expect(parseEnvironmentProxyPath(`/api/environments/${path}`)).toEqual(match)
})

it.each(['e1/files', 'proxy'])('ignores the path %j, which is not that of an environment proxy', (path) => {
  expect(parseEnvironmentProxyPath(`/api/environments/${path}`)).toBeUndefined()
})
