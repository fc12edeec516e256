/*
 * Runs the event pipeline against a simulated host and window, and checks when and in which order
 * events reach the store. Each test opens the window, lets the host send events, and advances the
 * time with `settle` before it reads the shown items, open requests or status. The host is created
 * anew for each test, and the window is closed afterwards.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { useAppStore } from '../../state/app/store.ts'
import { completed, said, shownItems, started, TestThreadHost } from '../testThreadHost.ts'
import { closeTestWindow, openTestWindow, settle } from '../testWindow.ts'
import { intakeSupervisorEvent } from './intakeSupervisorEvent.ts'

const status = () => useAppStore.getState().threads[0]?.status
const requests = () => useAppStore.getState().runtimeRequestsByThread.t1?.map(({ requestId }) => requestId)
const words = (count: number) => Array.from({ length: count }, (_, index) => said('a1', `${index} `))

let host: TestThreadHost
beforeEach(() => {
  host = new TestThreadHost('t1', { status: 'working' })
})
afterEach(closeTestWindow)

describe('events of threads', () => {
  it.each([
    ['with the next frame if the thread is visible', true, false, 16],
    ['four times a second if the thread is not visible', false, false, 250],
    ['four times a second if the window is hidden', true, true, 250],
  ])('are applied %s', async (_when, isShown, isWindowHidden, ms) => {
    openTestWindow(host, isShown)
    Object.assign(document, { hidden: isWindowHidden })
    host.emit(started('a1'), said('a1', 'Hello'))
    // Checking one millisecond before the limit and again at it shows that the events are neither
    // early nor late.
    await settle(ms - 1)
    expect(shownItems()).toHaveLength(0)
    await settle(1)
    expect(shownItems()).toHaveLength(1)
  })

  it('show a question to the user at once, even if a thousand other events are waiting', async () => {
    openTestWindow(host)
    // With the start and the final `end`, 1002 events are waiting. A pass takes at most 512, so
    // they need two, and the joined text below proves that no piece is lost or reordered between
    // them.
    host.emit(started('a1'), ...words(1000))
    host.emit(
      said('a1', 'end'),
      { type: 'request.opened', requestId: 'r1', requestType: 'permission', payload: {} },
      { type: 'request.opened', requestId: 'r2', requestType: 'permission', payload: {} },
    )
    expect(requests()).toEqual(['r1', 'r2'])
    expect(shownItems()).toHaveLength(0)
    await settle()
    expect(shownItems()[0]?.streams.assistant_text).toBe(
      `${words(1000)
        .map(({ delta }) => delta)
        .join('')}end`,
    )
  })

  it('are applied before a thread status that the host sent after them', () => {
    openTestWindow(host)
    // No time passes before the check, so the status report itself must make the pipeline apply
    // all queued events.
    host.emit(started('a1'), ...words(1000), completed('a1'))
    host.report('idle')
    expect(shownItems()[0]?.state).toBe('completed')
    expect(status()).toBe('idle')
  })

  it('do not change an idle thread to working if they were delayed', async () => {
    openTestWindow(host)
    host.reset()
    // The host's answer to the reset is still outstanding at this point, so the events below have
    // to wait while the idle report is applied at once.
    await settle(host.answerDelayMs * 0.75)
    host.emit({ type: 'turn.started' }, started('a1'), { type: 'turn.completed', state: 'completed' })
    host.report('idle')
    expect(shownItems()).toHaveLength(0)
    await settle()
    expect(shownItems().map(({ id }) => id)).toEqual(['a1'])
    expect(status()).toBe('idle')
  })

  it('are applied even if others in the same message are invalid', async () => {
    openTestWindow(host)
    // Passes the message in directly, because it contains an unknown type and a `null` next to the
    // valid event.
    intakeSupervisorEvent({
      type: 'thread-runtime-events',
      threadId: 't1',
      events: [{ type: 'from-the-future' }, { ...started('a1'), threadId: 't1' }, null],
    })
    await settle()
    expect(shownItems()).toHaveLength(1)
  })
})
