import { readFileSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { testFolder } from '../host/git/testRepository.ts'
import { SESSION_FILE_VARIABLE } from '../renderer/contracts/wire/interfaceNote.ts'

it('records which OpenCode session is visible, and whether it works, waits for the user or is done', async () => {
  const file = join(testFolder().path, 'session.json')
  process.env[SESSION_FILE_VARIABLE] = file
  // Imported only now, because the module reads the variable and deletes it while loading.
  const { default: plugin } = await import('./openCodeNotes.ts')
  const listeners = new Map<string, (event: { properties: object }) => void>()
  let paste = () => {}
  const navigate = vi.fn()
  const route = { current: {}, navigate }
  const sessions: Record<string, { parentID?: string }> = {
    first: {},
    second: {},
    helper: { parentID: 'second' },
  }
  const questions: { id: string }[] = []
  await plugin.tui({
    event: { on: (type, listener) => void listeners.set(type, listener) },
    renderer: { keyInput: { on: (_type, listener) => void (paste = listener) } },
    route,
    state: { session: { get: (id) => sessions[id], permission: () => questions } },
  })
  const tell = (type: string, properties: object) => listeners.get(type)!({ properties })
  const note = () => JSON.parse(readFileSync(file, 'utf8')) as object
  const told = (sessionID: string, type: string) => {
    tell('session.status', { sessionID, status: { type } })
    return note()
  }
  // No session is on the route yet, so the note takes the one from the event.
  expect(told('first', 'busy')).toEqual({ session_id: 'first', state: 'working' })
  // OpenCode approves the first request itself, so the session isn't waiting for the user.
  tell('permission.asked', { id: 'one', sessionID: 'first' })
  expect(note()).toEqual({ session_id: 'first', state: 'working' })
  // Once the session lists the request under the same id, the plugin counts it as a question for
  // the user.
  questions.push({ id: 'two' })
  tell('permission.asked', { id: 'two', sessionID: 'first' })
  expect(note()).toEqual({ session_id: 'first', state: 'blocked' })
  // `second` has no parent, so the paste stays where it is; `helper` leads up to `second`.
  route.current = { params: { sessionID: 'second' } }
  paste()
  expect(navigate).not.toHaveBeenCalled()
  route.current = { params: { sessionID: 'helper' } }
  paste()
  expect(navigate).toHaveBeenCalledWith('session', { sessionID: 'second' })
  // The event is about `first`, but the visible `helper` belongs to `second`, so that is the
  // session noted. With nothing working any more, the open question is dropped as well.
  expect(told('first', 'idle')).toEqual({ session_id: 'second', state: 'done' })
  // Errors in this plugin must not reach OpenCode.
  navigate.mockImplementationOnce(() => {
    throw new Error('No such page.')
  })
  paste()
  // Without the folder, writing the changed state throws inside the listener, and the test passes
  // only if that error is swallowed.
  rmSync(dirname(file), { recursive: true })
  tell('session.status', { sessionID: 'second', status: { type: 'busy' } })
})
