/*
 * Runs the notifier against a private session bus on which the test itself plays the desktop's
 * notification service. The notifier opens its own connection, so calls and clicks really cross
 * the bus and their effects have to be polled for. One thread passes through the whole life of a
 * notification: suppressed, shown, clicked, withdrawn when work resumes, then shown again and
 * withdrawn once seen.
 */
import { expect, it, vi } from 'vitest'
import { createEventHub } from '../../host/events/eventHub.ts'
import { createHostSignals } from '../../host/hostSignals.ts'
import type { HostContext } from '../../host/hostContext.ts'
import type { HostEvent, ThreadNotice } from '../../renderer/contracts/records/hosts/hostEvent.ts'
import { DEFAULT_SHARED_SETTINGS } from '../../renderer/contracts/settings/sharedSettings.ts'
import { notifyWithoutWindow } from './notifyWithoutWindow.ts'
import { openSessionBus } from './sessionBus.ts'
import { sessionBusDaemon, startSessionBus } from '../testing/startSessionBus.ts'

const PATH = '/org/freedesktop/Notifications'
const SERVICE = 'org.freedesktop.Notifications'

it.skipIf(!sessionBusDaemon)(
  'shows a desktop notification when no window is open, and opens its thread on a click',
  async () => {
    // Must come first, because `openSessionBus` reads the bus address from the environment when it
    // connects.
    await startSessionBus()
    const [told, closed] = [vi.fn(), vi.fn()]
    const desktop = (await openSessionBus())!
    desktop.exportInterface(
      {
        Notify: (...[, replaced, , title, body]: unknown[]) => {
          told(replaced, title, body)
          // Both notifications get this same id, which is why the list of closed ids ends as 7 and
          // 7.
          return 7
        },
        CloseNotification: (id: number) => void closed(id),
      },
      PATH,
      {
        name: SERVICE,
        methods: { Notify: ['susssasa{sv}i', 'u'], CloseNotification: ['u', ''] },
        signals: { ActionInvoked: ['us', 'id', 'action'] },
        properties: {},
      },
    )
    // Wait until the name is owned, or the first notification could be sent before anyone answers
    // to it.
    await new Promise((resolve) => desktop.requestName(SERVICE, 0, resolve))

    const events = createEventHub()
    const signals = createHostSignals()
    // A copy, because the test switches a setting below and must not alter the shared defaults.
    const settings = { ...DEFAULT_SHARED_SETTINGS }
    let hasWindow = true
    const open = vi.fn()
    const host = {
      events,
      signals,
      catalog: { project: () => ({ name: 'Cakes & co' }), thread: () => ({ status: 'error' }) },
      settings: { read: () => settings },
    } as unknown as HostContext
    const stop = await notifyWithoutWindow({ host, hasWindow: () => hasWindow, open })
    const tell = (title: string, outcome: ThreadNotice['outcome'] = 'needs_approval') =>
      events.publish({
        type: 'remote-user-notification',
        threadId: 't',
        projectId: 'p',
        title,
        outcome,
        isTerminal: false,
      })
    tell('In a window')
    hasWindow = false
    settings.notificationsEnabled = false
    tell('Unwanted')
    settings.notificationsEnabled = true
    tell('Bake')
    // The exact list also proves that the two earlier notices were dropped. The 0 means that no
    // notification is being replaced, and the ampersand arrives escaped.
    await expect.poll(() => told.mock.calls).toEqual([[0, 'Bake', 'Needs your approval · Cakes &amp; co']])
    // Repeat the click until it has an effect: the desktop shell can't react to it before it has received the
    // notification's id.
    await expect
      .poll(() => {
        desktop.sendSignal(PATH, SERVICE, 'ActionInvoked', 'us', [7, 'default'])
        return open.mock.calls[0]
      })
      .toEqual(['t'])
    // The thread works again, so its request for approval is settled and the notification must go.
    events.publish({ type: 'thread-state', threadId: 't', status: 'working' } as HostEvent)
    await expect.poll(() => closed.mock.calls).toEqual([[7]])

    tell('Bread', 'error')
    // Repeat this until it has an effect: the desktop shell can't withdraw the notification before it has
    // received the notification's id.
    await expect
      .poll(() => {
        // Extra repeats do no harm: the first successful withdrawal forgets the thread, so later
        // ones find nothing to close.
        signals.threadSeen('t')
        return closed.mock.calls
      })
      .toEqual([[7], [7]])
    stop()
    desktop.connection.end()
  },
)
