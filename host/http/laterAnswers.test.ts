import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createLaterAnswers } from './laterAnswers.ts'
import type { Session } from './session.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const session = { id: 's1' } as Session

it.each([
  ['value', async () => ({ result: 1 }), { result: 1 }],
  ['failure', () => Promise.reject(new Error('Refused.')), new Error('Refused.')],
])(
  'tells the %s of long work once it is asked for, to its own session alone',
  async (_name, end, outcome) => {
    const publish = vi.fn()
    const { answer, route } = createLaterAnswers({ publish })
    const ask = (operationId: string, asking = session) =>
      Promise.resolve()
        .then(() => route.handle({ params: { operationId }, session: asking } as never))
        .catch((error: unknown) => error)
    let finish: () => void = () => undefined
    const work = new Promise<void>((resolve) => (finish = resolve)).then(end)
    const answered = answer(session, work)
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
