import { randomUUID } from 'node:crypto'
import * as z from 'zod'
import {
  type DeviceActionRequest,
  DeviceActionRequestSchema,
  type DeviceActionResult,
  DeviceAttachRequestSchema,
  type DeviceEntry,
  type DeviceFrame,
  type DeviceInventory,
  type DeviceSession,
} from '../../renderer/contracts/records/hosts/device.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { get, post } from '../http/route.ts'
import { type Adb, findAdb, noAdb, startAdb } from './adb.ts'
import { controlDevice } from './controlDevice.ts'
import { describeScreen } from './describeScreen.ts'
import { parseDevices } from './listDevices.ts'
import { createPreviews } from './previews.ts'
import { typingLine } from './typingLine.ts'

type Held = DeviceSession & { threadId: string; frame?: { id: string; width: number; height: number } }

/** These requests say all in their path. */
const AnyBody = z.unknown()

const KEYS = { home: 3, back: 4, enter: 66, backspace: 67 }

/** Android devices and emulators, which the host lends to threads. */
export function createDevicesModule({ agentPath, signals }: HostContext): HostModule {
  const sessions = new Map<string, Held>()
  let generation = 0
  let known = ''

  function requireAdb(): Adb {
    const adb = findAdb(agentPath)
    if (adb) return adb
    throw noAdb()
  }

  async function readInventory(): Promise<DeviceInventory> {
    const ios = { platform: 'ios', status: 'unsupported_host' } as const
    const adb = findAdb(agentPath)
    if (!adb)
      return { generation, platforms: [{ platform: 'android', status: 'missing_sdk' }, ios], devices: [] }
    try {
      const devices = parseDevices((await adb(['devices', '-l'])).toString('utf8'))
      const ids = devices.map(({ id }) => id).join()
      if (ids !== known) generation += 1
      known = ids
      return { generation, platforms: [{ platform: 'android', status: 'ready' }, ios], devices }
    } catch (error) {
      const diagnostic = error instanceof Error ? error.message : String(error)
      return {
        generation,
        platforms: [{ platform: 'android', status: 'unavailable', diagnostic }, ios],
        devices: [],
      }
    }
  }

  function requireSession({ threadId, sessionId }: { threadId: string; sessionId: string }): Held {
    const session = sessions.get(sessionId)
    if (session?.threadId === threadId) return session
    throw notFound('This device session has ended.')
  }

  /** Without its device a session is over: nobody should go on asking for pictures. */
  async function onDevice<Result>(session: Held, work: () => Promise<Result>): Promise<Result> {
    try {
      return await work()
    } catch (error) {
      if (!(error instanceof HostError) || error.code !== 'device_failed') throw error
      const { platforms, devices } = await readInventory()
      const isListed = devices.some(({ id }) => id === session.device.id)
      if (isListed || platforms[0]?.status !== 'ready') throw error
      sessions.delete(session.id)
      throw notFound('This device is no longer connected.')
    }
  }

  const shellOf = ({ id }: Pick<DeviceEntry, 'id'>) => {
    const adb = requireAdb()
    return async (line: string) => (await adb(['-s', id, 'shell', line])).toString('utf8')
  }

  async function takeFrame(session: Held, signal: AbortSignal): Promise<DeviceFrame> {
    const picture = await requireAdb()(['-s', session.device.id, 'exec-out', 'screencap', '-p'], signal)
    if (picture.length < 24 || picture.readUInt32BE(0) !== 0x89504e47) {
      throw new HostError(502, 'no_picture', 'The device sent no picture of its screen.')
    }
    const id = randomUUID()
    session.frame = { id, width: picture.readUInt32BE(16), height: picture.readUInt32BE(20) }
    return { id, mimeType: 'image/png', base64: picture.toString('base64') }
  }

  async function act(session: Held, action: DeviceActionRequest): Promise<DeviceActionResult> {
    if (session.access !== 'control') {
      throw new HostError(403, 'view_only', 'This session may only look at the device.')
    }
    const shell = shellOf(session.device)
    /** Shares of the picture as pixels of the screen, which may have been turned since. */
    const pixels = (x: number, y: number) => {
      if (!session.frame) throw new HostError(409, 'no_frame', 'Wait for a picture of the screen first.')
      return `${Math.round(x * session.frame.width)} ${Math.round(y * session.frame.height)}`
    }
    switch (action.kind) {
      case 'start':
        return {}
      case 'control':
        if (action.control.type === 'location') {
          const { longitude, latitude } = action.control
          await requireAdb()(['-s', session.device.id, 'emu', 'geo', 'fix', `${longitude}`, `${latitude}`])
          return {}
        }
        return { controls: await controlDevice(shell, action.control) }
      case 'key':
        await shell(`input keyevent ${KEYS[action.key]}`)
        return {}
      case 'tap':
        await shell(`input tap ${pixels(action.x, action.y)}`)
        return {}
      case 'swipe': {
        const way = `${pixels(action.x, action.y)} ${pixels(action.endX, action.endY)}`
        await shell(`input swipe ${way} ${action.durationMs}`)
        return {}
      }
      case 'text':
        await shell(typingLine(action.text))
        return {}
    }
  }

  const stopListening = signals.onThreadRemoved((threadId) => {
    for (const session of sessions.values()) if (session.threadId === threadId) sessions.delete(session.id)
  })

  const previews = createPreviews(requireSession, ({ id }) => ({
    start: (args) => startAdb(agentPath, ['-s', id, ...args]),
    run: shellOf({ id }),
  }))

  const path = '/api/threads/:threadId/devices/:sessionId'
  return {
    // Agents have no tools for devices: nobody has to ask whether one has opened a session.
    capabilities: {
      deviceWorkspace: { versions: [1], agentSessions: false },
      deviceLivePreview: { versions: [1] },
    },
    passThrough: previews.passThrough,
    routes: [
      ...previews.routes,
      get('/api/devices', 'session:read', readInventory),
      post(
        '/api/threads/:threadId/devices',
        'session:operate',
        '64 KB',
        DeviceAttachRequestSchema,
        async (call) => {
          const { deviceId, access, generation: seen } = call.body
          const inventory = await readInventory()
          const device = inventory.devices.find(({ id }) => id === deviceId)
          if (!device) throw notFound('This device is no longer connected.')
          if (seen !== inventory.generation) {
            throw new HostError(409, 'devices_changed', 'The list of devices has changed. Read it again.')
          }
          const session: DeviceSession = { id: randomUUID(), access, generation, device }
          sessions.set(session.id, { ...session, threadId: call.params.threadId })
          return session
        },
      ),
      get(`${path}/frame`, 'session:operate', ({ params, signal }) => {
        const session = requireSession(params)
        return onDevice(session, () => takeFrame(session, signal))
      }),
      get(`${path}/accessibility`, 'session:operate', async ({ params, signal }) => {
        const session = requireSession(params)
        const args = ['-s', session.device.id, 'exec-out', 'uiautomator', 'dump', '/dev/tty']
        const screen = await onDevice(session, () => requireAdb()(args, signal))
        return { text: describeScreen(screen.toString('utf8')) }
      }),
      post(`${path}/actions`, 'session:operate', '64 KB', DeviceActionRequestSchema, ({ params, body }) => {
        const session = requireSession(params)
        return onDevice(session, () => act(session, body))
      }),
      post(`${path}/detach`, 'session:operate', '64 KB', AnyBody, ({ params }) => {
        requireSession(params)
        sessions.delete(params.sessionId)
      }),
    ],
    close() {
      stopListening()
      previews.close()
    },
  }
}
