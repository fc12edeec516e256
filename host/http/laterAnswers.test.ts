import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createLaterAnswers } from './laterAnswers.ts'
import type { Route } from './route.ts'
import type { Session } from './session.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const session = { id: 's1' } as Session

const asker =
  (route: Route) =>
  (operationId: string, asking = session, sentMsAgo?: number, judges = false) => {
    const query = new URLSearchParams(sentMsAgo === undefined ? {} : { sentMsAgo: `${sentMsAgo}` })
    if (judges) query.set('judges', 'true')
    return Promise.resolve()
      .then(() => route.handle({ params: { operationId }, query, session: asking } as never))
      .catch((error: unknown) => error)
  }

it.each([
  ['value', async () => ({ result: 1 }), { result: 1 }],
  ['failure', () => Promise.reject(new Error('Refused.')), new Error('Refused.')],
])(
  'returns the %s of a long operation on request, but only to the session that started it',
  async (_name, end, outcome) => {
    const publish = vi.fn()
    const { answer, route } = createLaterAnswers({ publish })
    const ask = asker(route)
    let finish: () => void = () => undefined
    const work = new Promise<void>((resolve) => (finish = resolve)).then(end)
    const answered = answer(session, '1', () => work)
    await vi.advanceTimersByTimeAsync(1000)
    const { operationId } = (await answered) as { operationId: string }
    expect(await ask(operationId)).toEqual({ operationId })
    expect(publish).not.toHaveBeenCalled()

    finish()
    await vi.advanceTimersByTimeAsync(0)
    expect(publish).toHaveBeenCalledWith({ type: 'operation-ended', operationId })
    expect(await ask(operationId)).toEqual(outcome)
    expect(await ask(operationId, { id: 's2' } as Session)).toMatchObject({ code: 'operation_unknown' })
  },
)

it('reports a request as lost only if the host was already running when it was sent', async () => {
  const { answer, route } = createLaterAnswers({ publish: vi.fn() })
  const ask = asker(route)
  const name = crypto.randomUUID()
  const work = vi.fn(async () => 'done')
  expect(await ask(name, session, 0)).toEqual({ neverCame: false })
  await vi.advanceTimersByTimeAsync(120_000)
  expect(await ask(name, session, 1000)).toEqual({ neverCame: true })
  expect(await ask(name, session, 119_000)).toEqual({ neverCame: false })
  expect(await ask(name, session, 119_000, true)).toEqual({ knownForMs: 120_000 })
  expect(await Promise.all([answer(session, name, work), answer(session, name, work)])).toEqual([
    'done',
    'done',
  ])
  expect(await ask(name, session, 1000)).toBe('done')
  expect(work).toHaveBeenCalledTimes(1)
})
