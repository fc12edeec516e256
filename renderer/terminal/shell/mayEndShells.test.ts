/*
 * Runs `mayEndShells` for two shells against a fake host and compares the question it asks, if
 * any, with the expected one.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { useAskedQuestion } from '../../frame/controls/askToConfirm.ts'
import { startFakeHost, stopFakeHosts } from '../../threads/actions/testActions.ts'
import { mayEndShells } from './mayEndShells.ts'

afterEach(() => {
  vi.useRealTimers()
  stopFakeHosts()
})

/**
 * Never settles, so `readProgram` gets its result, `undefined`, from its own timeout of 1500 ms.
 */
const silence = new Promise<never>(() => undefined)

it.each([
  ["doesn't ask if nothing runs in them", [null, null], undefined],
  ['asks if a program runs in one of them', [null, 'npm'], '"npm" is still running and will be stopped.'],
  [
    "asks if the host doesn't answer",
    [null, silence],
    "The host isn't responding. If a program is still running, it will be stopped.",
  ],
])('before closing terminals, %s', async (_when, answers, question) => {
  vi.useFakeTimers()
  const programs = [...answers]
  startFakeHost({ readTerminalProgram: () => programs.shift() })
  const isAllowed = mayEndShells(['main', 'split'])
  // Goes past that timeout, so that the question has been asked by now even if one shell gets no
  // answer.
  await vi.advanceTimersByTimeAsync(2000)
  const { asked } = useAskedQuestion.getState()
  expect(asked?.question.body).toBe(question)
  asked?.answer(false)
  expect(await isAllowed).toBe(question === undefined)
})
