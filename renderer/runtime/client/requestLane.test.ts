/*
 * Checks which lane `classifyRequestLane` picks, first by method and path alone and then for POST
 * requests with a body.
 */
import { expect, test } from 'vitest'
import { classifyRequestLane } from './requestLane.ts'

// The token path appears with both methods, because it counts as control only for a POST.
test.each([
  ['POST', '/oauth/token', 'control'],
  ['post', '/api/auth/websocket-ticket', 'control'],
  ['POST', '/api/environments/e1/websocket-ticket', 'control'],
  ['GET', '/api/files/image?path=%2Fa.png', 'background'],
  ['GET', '/api/agents/claude/slash-commands', 'background'],
  ['GET', '/api/host-update', 'background'],
  ['GET', '/api/host/update', 'background'],
  ['GET', '/oauth/token', 'interactive'],
])('the request %s %s goes into the %s lane', (method, path, lane) => {
  expect(classifyRequestLane(method, path, undefined)).toBe(lane)
})

// A git call is sorted by the `procedure` in its body. A string body has none and must not throw,
// so it counts as interactive.
test.each([
  ['/api/git/call', { procedure: 'ghPollPullRequests' }, 'background'],
  ['/api/git/call', { procedure: 'gitCommit' }, 'interactive'],
  ['/api/git/call', 'no object', 'interactive'],
  ['/api/profile/core-stats', {}, 'background'],
  ['/api/host-update/install', {}, 'interactive'],
])('the request POST %s with the body %j goes into the %s lane', (path, body, lane) => {
  expect(classifyRequestLane('POST', path, body)).toBe(lane)
})
