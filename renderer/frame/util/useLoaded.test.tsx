/*
 * Drives `useLoaded` with requests that stay open until a test settles them, so that answers can
 * come late, out of order or not at all. `show` mounts the hook with a loader from `ask`, which
 * adds each request to `asked`; the tests then answer or fail requests by index and compare the
 * hook's state. The index is the order in which the loads began, so an extra or missing load
 * shifts the later ones. Two tests use their own setup instead: a loader that fails once, and a
 * component inside `Activity`.
 */
import { Activity } from 'react'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { render, renderHook } from 'vitest-browser-react'
import { hostUnreachableError } from '../../runtime/client/errors.ts'
import { hostSocketChanged, setConnectionLive } from '../../runtime/connections/hostEventSocketRegistry.ts'
import { createSharedAnswers } from './sharedAnswers.ts'
import { useLoaded } from './useLoaded.ts'

type Question = { subject: string; signal: AbortSignal; answer: (text: string) => void; fail: () => void }

/** The requests so far, oldest first. */
let asked: Question[] = []
beforeEach(() => void (asked = []))

/**
 * Nothing here reacts to the signal, so a request can still be answered after it was aborted. That
 * is how the tests produce late answers.
 */
const ask = (subject: string) => (signal: AbortSignal) =>
  new Promise<string>((answer, reject) =>
    asked.push({ subject, signal, answer, fail: () => reject(new Error(`no ${subject}`)) }),
  )

type Props = { subject?: string | undefined } & Parameters<typeof useLoaded<string>>[2]

/**
 * Without a subject, a loader for an empty one is built but not called, because the hook then
 * reads nothing.
 */
const show = (initialProps: Props) =>
  renderHook(({ subject, ...options }: Props = {}) => useLoaded(subject, ask(subject ?? ''), options), {
    initialProps,
  })

it('ignores a late answer for an earlier subject', async () => {
  const { result, rerender, act } = await show({ subject: 'a' })
  await rerender({ subject: 'b' })
  expect(asked[0]!.signal.aborted).toBe(true)
  await act(() => asked[1]!.answer('of b'))
  // This request was aborted when the key changed, so its answer is dropped although it arrives
  // last.
  await act(() => asked[0]!.answer('of a'))
  expect(result.current).toMatchObject({ value: 'of b', isLoading: false })

  await rerender({})
  expect(result.current).toMatchObject({ value: undefined, isLoading: false })
  // The answer for `b` was kept but marked as stale while there was no subject. It therefore shows
  // at once, and is loaded again.
  await rerender({ subject: 'b' })
  expect(result.current).toMatchObject({ value: 'of b', isLoading: true })
})

it('keeps the last value while the next one loads, and if that fails', async () => {
  const { result, rerender, act } = await show({ subject: 'a', version: 1 })
  await act(() => asked[0]!.answer('old'))
  await rerender({ subject: 'a', version: 2 })
  expect(result.current).toMatchObject({ value: 'old', isLoading: true })
  await act(() => asked[1]!.fail())
  expect(result.current).toMatchObject({ value: 'old', isLoading: false, error: new Error('no a') })

  const onReloaded = vi.fn<() => void>()
  // `void` keeps `act` from waiting for the reload, which can't end before `asked[2]` is answered
  // below.
  await act(() => void result.current.reload().then(onReloaded))
  expect(onReloaded).not.toHaveBeenCalled()
  await act(() => asked[2]!.answer('new'))
  expect(result.current).toMatchObject({ value: 'new', error: undefined })
  expect(onReloaded).toHaveBeenCalledOnce()
})

it('repeats a load that failed without a connection once a host is connected', async () => {
  const { result, act } = await renderHook(() =>
    useLoaded('a', () => {
      asked.push({} as Question)
      return asked.length === 1 ? Promise.reject(hostUnreachableError()) : Promise.resolve('there')
    }),
  )
  await expect.poll(() => result.current.error).toBeDefined()
  await act(() => {
    setConnectionLive('h', true)
    hostSocketChanged.send('h')
  })
  await expect.poll(() => result.current).toMatchObject({ value: 'there', error: undefined })
  // The successful read cleared the error, and with it the subscription to reconnections, so this
  // signal must not cause a third load.
  await act(() => hostSocketChanged.send('h'))
  expect(asked).toHaveLength(2)
})

it('shows the answer to an older request until a newer one arrives', async () => {
  const { result, rerender, act } = await show({ subject: 'a', version: 1 })
  await rerender({ subject: 'a', version: 2 })
  await rerender({ subject: 'a', version: 3 })
  // A new version starts a request in the same scope, so these three have turns 1, 2 and 3. Turn 2
  // is accepted but belongs to an older attempt, so loading goes on. Turn 1 is then below the
  // settled turn 2 and is dropped, and turn 3 ends the loading.
  await act(() => asked[1]!.answer('second'))
  expect(result.current).toMatchObject({ value: 'second', isLoading: true })
  await act(() => asked[0]!.answer('first'))
  expect(result.current.value).toBe('second')
  await act(() => asked[2]!.answer('third'))
  expect(result.current).toMatchObject({ value: 'third', isLoading: false })
})

it('clears the value when the subject changes, unless keepsFormer is set', async () => {
  for (const keepsFormer of [false, true]) {
    // Both modes run within one test, so `beforeEach` doesn't clear the list between them, and the
    // indexes must start at 0 again.
    asked = []
    const { result, rerender, act } = await show({ subject: 'a', keepsFormer })
    await act(() => asked[0]!.answer('of a'))
    await rerender({ subject: 'b', keepsFormer })
    expect(result.current.value).toBe(keepsFormer ? 'of a' : undefined)

    await act(() => asked[1]!.fail())
    await rerender({ subject: 'c', keepsFormer })
    expect(result.current.error).toEqual(keepsFormer ? new Error('no b') : undefined)

    // Request nothing for a moment, and then `c` again, which has no answer yet. The old answer for `a` must
    // not be shown for `c`.
    await rerender({ keepsFormer })
    await rerender({ subject: 'c', keepsFormer })
    expect(result.current.value).toBeUndefined()
  }
})

it('ignores an answer that was requested before an action changed the value', async () => {
  const { result, act } = await show({ subject: 'a' })
  await act(() => asked[0]!.answer('one, two'))
  await act(() => void result.current.reload())
  // The reload has begun but not settled, so `change` aborts it and starts `asked[2]`. Without
  // that, the answer to `asked[1]` would bring back "two".
  await act(() => result.current.change((value) => value.replace(', two', '')))
  expect(result.current.value).toBe('one')
  await act(() => asked[1]!.answer('one, two'))
  expect(result.current).toMatchObject({ value: 'one', isLoading: true })
  await act(() => asked[2]!.answer('one'))
  expect(result.current.isLoading).toBe(false)
})

it("doesn't apply an action's late result to another subject", async () => {
  const { result, rerender, act } = await show({ subject: 'a' })
  await act(() => asked[0]!.answer('of a'))
  // This function belongs to the render for `a` and keeps that key. When it is called later, the
  // current scope has the key `b`, so the state is left alone.
  const { change } = result.current
  await rerender({ subject: 'b' })
  await act(() => asked[1]!.answer('of b'))
  await act(() => change('changed a'))
  expect(result.current.value).toBe('of b')
})

it('ends pending reloads when their screen is closed', async () => {
  const { result, act, unmount } = await show({ subject: 'a' })
  let isOver = 0
  await act(() => void result.current.reload().then(() => (isOver += 1)))
  const { reload } = result.current
  // Unmounting resolves the promise of the first reload. The second is called without a scope and
  // resolves at once, which makes two.
  await unmount()
  await reload().then(() => (isOver += 1))
  expect(isOver).toBe(2)
})

it('polls after each answer, and waits for a pause while the user types', async () => {
  const { rerender } = await show({ subject: 'a', pollMs: 1 })
  asked[0]!.answer('first')
  await vi.waitFor(() => expect(asked).toHaveLength(2))
  asked[1]!.fail()
  // The third request is left open on purpose: the next poll is timed only after an answer, so no
  // poll can add a request during the part with fake timers.
  await vi.waitFor(() => expect(asked).toHaveLength(3))

  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  for (const subject of ['ab', 'abc', 'abcd']) {
    await rerender({ subject, delayMs: 300 })
    // One millisecond short of the delay, so each new subject cancels the timer of the one before.
    // Only the last subject gets the full 300 ms.
    vi.advanceTimersByTime(299)
  }
  expect(asked).toHaveLength(3)
  vi.advanceTimersByTime(1)
  expect(asked).toHaveLength(4)
  expect(asked[3]!.subject).toBe('abcd')
})

it('shares requests and answers between views', async () => {
  const shared = createSharedAnswers<string>()
  const first = await show({ subject: 'a', shared })
  const second = await show({ subject: 'a', shared })
  expect(asked).toHaveLength(1)
  // The shared request has its own signal, so closing the view that started it must not abort it
  // for the second view.
  await first.unmount()
  await second.act(() => asked[0]!.answer('of a'))
  expect(second.result.current.value).toBe('of a')

  const later = await show({ subject: 'a', shared })
  expect(later.result.current).toMatchObject({ value: 'of a', isLoading: true })
  await later.act(() => later.result.current.change('changed'))
  // A view that opens now takes its first value from the cache, which `change` updated as well,
  // even though a new read is still running.
  expect((await show({ subject: 'a', shared })).result.current.value).toBe('changed')

  // An action may end after its own screen was closed. Other screens with the same data must still reload
  // then.
  const { reload } = later.result.current
  await later.unmount()
  await second.act(() => void reload())
  expect(second.result.current.isLoading).toBe(true)
})

it("doesn't load a value again while it is fresh, unless asked to reload", async () => {
  const shared = createSharedAnswers<string>({ freshMs: 60_000 })
  const first = await show({ subject: 'a', shared })
  await first.act(() => asked[0]!.answer('of a'))
  await first.unmount()
  const { result, act } = await show({ subject: 'a', shared })
  // The cached answer arrives through a promise, so the hook counts as loading for a moment even
  // though no request is made.
  await vi.waitFor(() => expect(result.current).toMatchObject({ value: 'of a', isLoading: false }))
  expect(asked).toHaveLength(1)
  // Reloading raises the cache's revision, which changes the attempt. An answer is reused as fresh
  // only for the same attempt, so this loads again.
  await act(() => void result.current.reload())
  expect(asked).toHaveLength(2)
})

it("doesn't render a reopened screen again unless its value has changed", async () => {
  const drawn = vi.fn<(value: string | undefined) => void>()
  function Screen() {
    drawn(useLoaded('a', ask('a')).value)
    return null
  }
  const screen = (mode: 'visible' | 'hidden') => (
    <Activity mode={mode}>
      <Screen />
    </Activity>
  )
  const { rerender } = await render(screen('visible'))
  const answerNext = async (text: string) => {
    asked.at(-1)!.answer(text)
    // Gives React time to render outside `act`. Without the pause, the check that nothing was
    // drawn could pass before a render had happened.
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
  await answerNext('known')
  await expect.poll(() => drawn).toHaveBeenLastCalledWith('known')
  await rerender(screen('hidden'))
  await rerender(screen('visible'))
  // Hiding and showing may draw the screen by themselves, so only calls after this point count.
  // Showing it runs the effects again and sends a new request, but an equal answer for the same
  // attempt keeps the old state object.
  drawn.mockClear()
  await answerNext('known')
  expect(drawn).not.toHaveBeenCalled()

  await rerender(screen('hidden'))
  await rerender(screen('visible'))
  await answerNext('new')
  await expect.poll(() => drawn).toHaveBeenLastCalledWith('new')
})
