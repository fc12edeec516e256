/*
 * Starts a small agent as a real child process and checks which folders listAgentSessions asks it
 * about. The agent puts the requested folder into each session's id, so the ids that come back
 * show what was requested.
 */
import { expect, it } from 'vitest'
import { listAgentSessions } from './listAgentSessions.ts'
import { ownPlace } from '../trust/trustedPlace.ts'

/** An agent with one session for each folder, which lists only the requested folder. */
const AGENT = `
const about = { protocolVersion: 1, agentCapabilities: { loadSession: true, sessionCapabilities: { list: {} } } }
const sessions = (cwd = process.cwd()) => ({ sessions: [{ sessionId: 'of ' + cwd, cwd }] })
require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line)
  const result = method === 'initialize' ? about : sessions(params.cwd)
  console.log(JSON.stringify({ jsonrpc: '2.0', id, result }))
})`

it.each([
  ['each folder if the agent lists one folder at a time', true, ['of /code/bakery', 'of /code/web shop']],
  ['all folders at once if the agent can list them', undefined, []],
] as const)('asks for the sessions of %s', async (_name, listsOneFolder, expected) => {
  const command = { command: process.execPath, args: ['-e', AGENT] }
  const definition = {
    kind: 'x',
    label: 'Test agent',
    ...command,
    ...(listsOneFolder && { listsOneFolder }),
  }
  const folders = ['/code/bakery', '/code/web shop'].map(ownPlace)
  const { sessions } = await listAgentSessions(definition, folders, '0', new AbortController().signal)
  // The extra session is that of the home folder. With `listsOneFolder` it is requested beside the
  // two given folders, so 1 + 2 = 3. Otherwise a single request names no folder and the agent
  // answers once, so 1 + 0.
  expect(sessions).toHaveLength(1 + expected.length)
  expect(sessions.map(({ sessionId }) => sessionId)).toEqual(expect.arrayContaining([...expected]))
})
