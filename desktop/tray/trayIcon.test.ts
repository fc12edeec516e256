/*
 * Checks the tray icon end to end over a D-Bus session bus, against an imitated panel. The test
 * publishes thread events to the hub and reads the icon's properties back, as a panel would.
 * Clicks travel the other way, as bus calls that must reach the `open` and `quit` mocks. The icon
 * is created before the panel, so it also has to register late.
 */
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createEventHub } from '../../host/events/eventHub.ts'
import { createHostSignals } from '../../host/hostSignals.ts'
import type { HostEvent } from '../../renderer/contracts/records/hosts/hostEvent.ts'
import type { BusLibrary } from './sessionBus.ts'
import { sessionBusDaemon, startSessionBus } from '../testing/startSessionBus.ts'
import { showTrayIcon } from './trayIcon.ts'

const WATCHER = 'org.kde.StatusNotifierWatcher'

/** Imitates a desktop's panel. */
async function startPanel() {
  const { default: library } = (await import('@homebridge/dbus-native')) as unknown as BusLibrary
  const bus = library.sessionBus()
  onTestFinished(() => bus.connection.end())
  // The bus name of the icon's connection, learned from its registration. Until then it is empty,
  // so the calls below have no destination.
  let owner = ''
  const ask = (path: string, service: string, member: string, signature = '', body: unknown[] = []) =>
    new Promise<unknown>((resolve, reject) => {
      const call = {
        destination: owner,
        path,
        interface: service,
        member,
        ...(signature && { signature, body }),
      }
      bus.invoke(call, (error: unknown, value: unknown) => (error ? reject(error) : resolve(value)))
    })
  const watcher = {
    RegisterStatusNotifierItem: (_path: string, message: { sender: string }) => void (owner = message.sender),
  }
  bus.exportInterface(watcher, '/StatusNotifierWatcher', {
    name: WATCHER,
    methods: { RegisterStatusNotifierItem: ['s', ''] },
    signals: {},
    properties: {},
  })
  // Claim the name only after exporting the interface, so that an icon reacting to the name can
  // already call the registration method.
  await new Promise((resolve) => bus.requestName(WATCHER, 0, resolve))
  return {
    async read(property: string) {
      const names = ['org.kde.StatusNotifierItem', property]
      // The reply is a variant, which arrives as its type and a list with the value. The type is
      // skipped.
      const [, [value]] = (await ask(
        '/StatusNotifierItem',
        'org.freedesktop.DBus.Properties',
        'Get',
        'ss',
        names,
      )) as [unknown, [unknown]]
      return value
    },
    press: () => ask('/StatusNotifierItem', 'org.kde.StatusNotifierItem', 'Activate', 'ii', [0, 0]),
    choose: (id: number) =>
      ask('/MenuBar', 'com.canonical.dbusmenu', 'Event', 'isvu', [id, 'clicked', ['s', ''], 0]),
  }
}

it.skipIf(!sessionBusDaemon)(
  "the tray icon shows what agents do, and opens or quits the app, even if the system's panel starts later",
  async () => {
    await startSessionBus()
    const icon = readFileSync(new URL('../../renderer/public/icons/icon-192.png', import.meta.url))
    // Port 0 lets the system pick a free port, which is known only after `listening`. Every path
    // is answered with the icon.
    const server = createServer((_request, response) => response.end(icon)).listen(0, '127.0.0.1')
    onTestFinished(() => void server.close())
    await once(server, 'listening')
    const [open, quit, events] = [vi.fn(), vi.fn(), createEventHub()]
    const tray = await showTrayIcon({
      host: { events, signals: createHostSignals() },
      origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
      open,
      quit,
    })
    onTestFinished(() => tray?.close())
    expect(tray?.isShown()).toBe(false)

    const panel = await startPanel()
    await expect.poll(() => tray?.isShown()).toBe(true)
    expect(await panel.read('Status')).toBe('Active')
    const tell = (threadId: string, status: string) =>
      events.publish({ type: 'thread-state', threadId, status } as HostEvent)
    // With one agent at work and one waiting, the waiting one decides the status. Once `b` is idle
    // it no longer counts, and `a` alone gives `Active` again.
    tell('a', 'working')
    tell('b', 'needs_reply')
    expect(await panel.read('Status')).toBe('NeedsAttention')
    expect(await panel.read('ToolTip')).toContain('1 agent waiting for you, 1 agent at work')
    tell('b', 'idle')
    expect(await panel.read('Status')).toBe('Active')

    await panel.press()
    expect(open).toHaveBeenCalledOnce()
    await panel.choose(2)
    expect(quit).toHaveBeenCalledOnce()
  },
)
