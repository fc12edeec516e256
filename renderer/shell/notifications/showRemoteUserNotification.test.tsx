/*
 * Runs the browser path of `showRemoteUserNotification` with a fake `Notification` that records
 * what would be shown. The first test changes a thread's status to see when its notification is
 * closed. The second sends notifications for several threads, and lets the user return before they
 * appear, to see which ones are still shown.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { useAppStore } from '../../state/app/store.ts'
import { remoteThreadId } from '../../runtime/values/remoteIds.ts'
import { testThread } from '../../state/app/testStore.ts'
import { trackReadingOutsidePanes } from '../effects/trackReadingOutsidePanes.ts'
import { showRemoteUserNotification } from './showRemoteUserNotification.ts'

afterEach(() => void vi.unstubAllGlobals())

it('closes a notification once the agent was answered elsewhere', async () => {
  const events: string[] = []
  class FakeNotification {
    /**
     * Without this permission, the code gives up before it creates a notification.
     */
    static permission = 'granted'
    constructor(title: string) {
      events.push(title)
    }
    close() {
      events.push('closed')
    }
  }
  vi.stubGlobal('Notification', FakeNotification)
  vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  const become = (status: 'working' | 'needs_approval') =>
    useAppStore.setState({ threads: [testThread('t1', { status })] })

  // The row is still older than the notification here, so this status must not count as an answer.
  become('working')
  showRemoteUserNotification({
    threadId: 't1',
    projectId: 'p1',
    title: 'Bake',
    outcome: 'needs_approval',
    isTerminal: false,
  })
  // No other tab answers, so the notification appears only after that wait has run out. The watch
  // on the thread starts with it, so the status may change only from here on.
  await expect.poll(() => events).toEqual(['Bake'])
  // The first status confirms the notification, `working` starts the timer of one second, and the
  // second `needs_approval` cancels it.
  for (const status of ['needs_approval', 'working', 'needs_approval'] as const) become(status)
  // Wait for longer than it takes to close an outdated notification. This one stays, because the agent has
  // asked again.
  await new Promise((done) => setTimeout(done, 1200))
  expect(events).toEqual(['Bake'])
  become('working')
  await expect.poll(() => events).toEqual(['Bake', 'closed'])
})

it.each([
  ['is hidden', 'nothing', []],
  ['shows only the outcome', 'outcome', ['Quorvane: Needs your approval (quorvane-thread-t1)']],
  ["shows the thread's title by default", undefined, ['Bake: Needs your approval (quorvane-thread-t1)']],
])(
  "a paired machine's notification %s, depending on that machine's setting",
  async (_outcome, onPairedDevices, shown) => {
    const events: string[] = []
    class FakeNotification {
      static permission = 'granted'
      constructor(title: string, { body, tag }: NotificationOptions) {
        events.push(`${title}: ${body} (${tag})`)
      }
    }
    vi.stubGlobal('Notification', FakeNotification)
    vi.spyOn(document, 'hasFocus').mockReturnValue(false)
    // The store is given no project `p1`, so the expected texts hold only the outcome, without a
    // project's name.
    const about = { projectId: 'p1', title: 'Bake', outcome: 'needs_approval', isTerminal: false }
    // The expected tag ends in `t1`, the thread's id on its own machine, and not in the combined
    // id that is passed here.
    showRemoteUserNotification({ ...about, threadId: remoteThreadId('desk', 't1'), onPairedDevices })
    for (const threadId of ['seen', 'beside']) showRemoteUserNotification({ ...about, threadId })
    // `onPairedDevices` only applies to paired machines, and not to this computer's own threads.
    showRemoteUserNotification({ ...about, threadId: 'own', title: 'Own', onPairedDevices })
    // The user returns to this tab while the other tabs are still being asked.
    useAppStore.setState({ view: { kind: 'thread', panes: ['seen'] } })
    // The user sees the thread "beside", while something covers the thread "own".
    const stops = [
      trackReadingOutsidePanes('beside', () => true),
      trackReadingOutsidePanes('own', () => false),
    ]
    // The calls above have already found the page without focus. So this affects only the second
    // check, which comes after the wait for other tabs and drops `seen` and `beside`.
    vi.spyOn(document, 'hasFocus').mockReturnValue(true)
    await expect.poll(() => events).toEqual([...shown, 'Own: Needs your approval (quorvane-thread-own)'])
    // End both reports, so that they don't carry over to the next case.
    stops.forEach((stop) => stop())
  },
)
