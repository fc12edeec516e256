import { readFileSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it } from 'vitest'
import { testFolder } from '../host/git/testRepository.ts'
import { SESSION_FILE_VARIABLE } from '../renderer/contracts/wire/interfaceNote.ts'

it('writes down the conversation in sight, also while one of its sub-agents is', async () => {
  const file = join(testFolder().path, 'session.json')
  process.env[SESSION_FILE_VARIABLE] = file
  const { default: plugin } = await import('./openCodeNotes.ts')
  const listeners = new Map<string, (event: { properties: object }) => void>()
  const route = { current: {} }
  const sessions: Record<string, { parentID?: string }> = {
    first: {},
    second: {},
    helper: { parentID: 'second' },
  }
  await plugin.tui({
    event: { on: (type, listener) => void listeners.set(type, listener) },
    route,
    state: { session: { get: (id) => sessions[id] } },
  })
  const change = (sessionID: string, type: string) =>
    listeners.get('session.status')!({ properties: { sessionID, status: { type } } })
  const told = (sessionID: string, type: string) => {
    change(sessionID, type)
    return JSON.parse(readFileSync(file, 'utf8')) as object
  }
  expect(told('first', 'busy')).toEqual({ session_id: 'first', state: 'working' })
  route.current = { params: { sessionID: 'helper' } }
  expect(told('first', 'idle')).toEqual({ session_id: 'second', state: 'done' })
  // What fails here must not reach OpenCode.
  rmSync(dirname(file), { recursive: true })
  change('second', 'busy')
})
