/*
 * Feeds events to a note taker and compares the notes it writes, in order, as short strings. The
 * steps share one note taker, so each starts from the sessions, questions and state the earlier
 * ones left.
 */
import { expect, it } from 'vitest'
import { createNoteTaker } from './noteTaker.ts'

it("reports the session of the user's last message, and whether OpenCode works, waits or is done", () => {
  const told: string[] = []
  const { enter, read } = createNoteTaker(({ session_id, state }) => told.push(`${session_id} ${state}`))
  const turn = (sessionID: string, type: string) =>
    read({ type: 'session.status', properties: { sessionID, status: { type } } })
  const since = (work: () => void) => {
    // Empties the shared list, so that the result holds only the notes written during `work`.
    told.length = 0
    work()
    return told
  }
  enter('first')
  // The second `busy` leads to the same note as the first, so it isn't written again.
  expect(since(() => ['busy', 'busy', 'idle'].forEach((type) => turn('first', type)))).toEqual([
    'first working',
    'first done',
  ])
  turn('first', 'busy')
  read({
    type: 'session.created',
    properties: { sessionID: 'helper', info: { id: 'helper', parentID: 'first' } },
  })
  // Has no effect, as `helper` is known to have a parent; the notes stay with `first`.
  enter('helper')
  const asked = () => read({ type: 'permission.asked', properties: { id: 'one', sessionID: 'helper' } })
  expect(since(() => (turn('helper', 'busy'), turn('helper', 'idle'), asked()))).toEqual(['first blocked'])
  // When the user stops a turn, its question must be forgotten, although OpenCode sends no event for that.
  expect(since(() => (turn('first', 'idle'), turn('first', 'busy')))).toEqual(['first done', 'first working'])
  enter('second')
  // `first` going idle changes nothing, since `second` is still working.
  expect(since(() => (turn('second', 'busy'), turn('first', 'busy'), turn('first', 'idle')))).toEqual([
    'second working',
  ])
  expect(since(() => turn('second', 'idle'))).toEqual(['second done'])
  const fail = (name: string) =>
    read({ type: 'session.error', properties: { sessionID: 'second', error: { name } } })
  const failing = (name: string) => since(() => (turn('second', 'busy'), fail(name), turn('second', 'idle')))
  // The error shows only when the turn goes idle, because working takes precedence; the next
  // `busy` clears it.
  expect(failing('APIError')).toEqual(['second working', 'second error'])
  expect(failing('MessageAbortedError')).toEqual(['second working', 'second done'])
})
