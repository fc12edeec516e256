/*
 * Runs the watcher for seen threads against the real stores, with the host adapter replaced by one
 * that records each acknowledged thread id in `told`. Each test first calls `watch`, which fakes
 * the window's focus, empties that record and starts the watcher on a working thread. The tests
 * then change status, view, overlays or time and compare the record. Setting `host.isAway` makes
 * the fake host reject, which leads to the path that retries after a reconnection.
 */
import { render } from 'vitest-browser-react'
import { afterEach, expect, it, vi } from 'vitest'
import type { ThreadStatus } from '../../contracts/records/threads/thread.ts'
import { hostSocketChanged, setConnectionLive } from '../../runtime/connections/hostEventSocketRegistry.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testThread } from '../../state/app/testStore.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useThreadWindowsStore } from '../../state/app/threadWindows.ts'
import { OverlaySurface } from '../overlays/OverlaySurface.tsx'
import { acknowledgeSeenThreads } from './acknowledgeSeenThreads.ts'

/**
 * Vitest moves `vi.mock` above the imports, so the values that its factory uses must be hoisted as
 * well.
 */
const told = vi.hoisted((): unknown[] => [])
const host = vi.hoisted(() => ({ isAway: false }))
vi.mock('../../remote/adapters/hostAdapterFor.ts', async (load) => ({
  ...(await load<object>()),
  hostAdapterForThreadId: (hostId: string) => ({
    hostId,
    isCurrent: () => true,
    async withClient() {
      if (host.isAway) throw new Error('Away')
      return { page: {} }
    },
    async sendThreadCommand({ threadId }: { threadId: string }) {
      if (host.isAway) throw new Error('Away')
      told.push(threadId)
    },
  }),
}))

let stop = () => {}
afterEach(() => {
  stop()
  vi.unstubAllGlobals()
})

const become = (status: ThreadStatus) =>
  useAppStore.setState({ threads: [testThread('t1', { status })], view: { kind: 'thread', panes: ['t1'] } })
/**
 * Any key press counts as a sign of life, and Shift types nothing.
 */
const act = () => window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Shift' }))

function watch() {
  // The watcher reports nothing without focus, so the tests must not depend on whether the test
  // browser has it.
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  // Empties the array in place, because the mocked host keeps pushing to this same one.
  told.splice(0)
  become('working')
  stop = acknowledgeSeenThreads()
}

// Each step removes one obstacle while another remains: first the overlay covers the thread, then
// its own window takes it, then the browser overlay covers it. The finished turn stays noted
// throughout, so it is reported once the last obstacle goes.
it("doesn't mark a thread as seen while it is covered or has its own window", async () => {
  watch()
  const screen = await render(<OverlaySurface open>Settings</OverlaySurface>)
  become('finished')
  useThreadWindowsStore.getState().setOwnWindowThreadIds(['t1'])
  await screen.rerender(<OverlaySurface open={false}>Settings</OverlaySurface>)
  expect(told).toEqual([])
  usePanelStore.getState().setBrowserOverlayOpen(true)
  useThreadWindowsStore.getState().setOwnWindowThreadIds([])
  expect(told).toEqual([])
  usePanelStore.getState().setBrowserOverlayOpen(false)
  expect(told).toEqual(['t1'])
})

it('marks a thread that finishes while the user is away as seen only after they return', () => {
  watch()
  const now = Date.now()
  // Five minutes exceed the watcher's limit of three minutes without input. The key press then
  // sets the last sign of life to this mocked time, and the waiting thread is reported.
  vi.spyOn(Date, 'now').mockReturnValue(now + 5 * 60_000)
  become('finished')
  expect(told).toEqual([])
  act()
  expect(told).toEqual(['t1'])
})

it.each([
  ['reports seen threads to an offline host once it is online', 'idle', ['t1']],
  ['does not report a thread as seen if its next turn ended while the host was offline', 'finished', []],
  ['does not report a thread as seen if it failed while the host was offline', 'error', []],
] as const)('%s', async (_name, status, expected) => {
  host.isAway = true
  watch()
  become('finished')
  // The user leaves the thread and the watcher stops, so a later report can only come from the
  // retry that was set up when the request failed.
  useAppStore.setState({ view: { kind: 'thread', panes: [] } })
  stop()
  // Lets the rejected request run its handler, which registers the wait for the host, before the
  // host returns.
  await new Promise((resolve) => setTimeout(resolve))
  host.isAway = false
  // The retry reads this status. With `idle` nothing new has ended, so it tells the host; with
  // `finished` or `error` it drops the report.
  useAppStore.setState({ threads: [testThread('t1', { status })] })
  setConnectionLive('desk', true)
  hostSocketChanged.send('desk')
  await new Promise((resolve) => setTimeout(resolve))
  expect(told).toEqual(expected)
})

it("marks a side chat's answers as seen while it is open beside its thread", () => {
  watch()
  stop()
  // Replaces the watcher that `watch` started, and assigns it to `stop` so that `afterEach` ends
  // this one.
  stop = acknowledgeSeenThreads('side')
  const threads = (status: ThreadStatus) =>
    useAppStore.setState({ threads: [testThread('side', { status })] })
  // One report is due from the start, because a side chat's id begins as unacknowledged. The
  // second comes from the change from `working` back to `idle`.
  for (const status of ['idle', 'working', 'idle'] as const) threads(status)
  expect(told).toEqual(['side', 'side'])
})

it("marks a side chat's answer as seen in its own window", () => {
  vi.stubGlobal('quorvane', { windowKind: 'sideChat' })
  watch()
  become('finished')
  expect(told).toEqual(['t1'])
})

// Activity doesn't acknowledge the open question, and the failure waits for the next key press.
// The second press adds nothing, because the failure is remembered as read until the status leaves
// `error`. The turn through `working` clears that memory, so the next failure is reported again.
it('marks a failed thread as seen once, when the user is active again', () => {
  watch()
  become('needs_reply')
  act()
  become('error')
  expect(told).toEqual([])
  act()
  act()
  expect(told).toEqual(['t1'])
  become('working')
  become('error')
  act()
  expect(told).toEqual(['t1', 't1'])
})
