import { expect, test } from 'vitest'
import { classifyRequestLane } from './requestLane.ts'

test.each([
  ['POST', '/oauth/token', undefined, 'control'],
  ['post', '/api/auth/websocket-ticket', undefined, 'control'],
  ['POST', '/api/environments/e1/websocket-ticket', undefined, 'control'],
  ['POST', '/api/git/call', { procedure: 'ghPollPullRequests' }, 'background'],
  ['POST', '/api/git/call', { procedure: 'gitCommit' }, 'interactive'],
  ['POST', '/api/git/call', 'no object', 'interactive'],
  ['POST', '/api/profile/core-stats', {}, 'background'],
  ['GET', '/api/files/image?path=%2Fa.png', undefined, 'background'],
  ['GET', '/api/agents/claude/slash-commands', undefined, 'background'],
  ['GET', '/api/host-update', undefined, 'background'],
  ['GET', '/api/host/update', undefined, 'background'],
  ['POST', '/api/host-update/install', {}, 'interactive'],
  ['GET', '/oauth/token', undefined, 'interactive'],
])('the request %s %s with the body %j goes into the %s lane', (method, path, body, lane) => {
  expect(classifyRequestLane(method, path, body)).toBe(lane)
})
