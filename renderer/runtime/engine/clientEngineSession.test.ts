/*
 * Passes requests straight to a session and compares what it returns, with no worker involved. A
 * session keeps its generation and its unacknowledged ids between calls, so each test creates its
 * own, and the order of calls within a test matters.
 */
import { expect, it } from 'vitest'
import { ClientEngineSession } from './clientEngineSession.ts'
import type { ClientEngineRequest } from './engineProtocol.ts'

const parse = (id: number, generation = 0): ClientEngineRequest => ({
  v: 3,
  generation,
  type: 'parse-json',
  id,
  raw: '1',
})

it('rejects messages from a page with another protocol version', () => {
  const session = new ClientEngineSession()
  const answerTo = (message: unknown) => session.answer(message as ClientEngineRequest)
  expect(answerTo({ ...parse(1), v: 2 })).toEqual({ v: 3, type: 'protocol-mismatch', receivedV: 2 })
  expect(answerTo(undefined)).toEqual({ v: 3, type: 'protocol-mismatch', receivedV: 0 })
})

it('answers only requests of the generation that the page announced last', () => {
  const session = new ClientEngineSession()
  session.answer({ v: 3, generation: 4, type: 'reset' })
  expect(session.answer(parse(1, 3))).toBeUndefined()
  expect(session.answer(parse(2, 4))).toMatchObject({ generation: 4, id: 2, ok: true, value: 1 })
})

it('reports an overflow until the page acknowledges an answer', () => {
  const session = new ClientEngineSession()
  // The ids must differ, because the session keeps them in a set, where a repeated id takes no
  // further place.
  for (let id = 1; id <= 8192; id++) session.answer(parse(id))
  expect(session.answer(parse(9000))).toEqual({ v: 3, generation: 0, type: 'overflow' })
  // Id 9999 isn't retained, so this frees nothing. Acknowledging id 1 leaves 8191 ids, which is
  // room for one more request.
  session.answer({ v: 3, generation: 0, type: 'ack', id: 9999 })
  session.answer({ v: 3, generation: 0, type: 'ack', id: 1 })
  expect(session.answer(parse(9001))).toMatchObject({ id: 9001, ok: true })
  expect(session.answer(parse(9002))).toMatchObject({ type: 'overflow' })
})
