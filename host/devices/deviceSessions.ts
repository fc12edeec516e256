/*
 * Holds the open device sessions in memory and runs each session's work through `adb`. A client
 * reads the inventory first and passes its `generation` to `open`, which refuses if the list has
 * changed since. Pictures, screen dumps and actions then go through `onDevice`, which ends the
 * session once its device is gone. Taps and swipes also need an earlier picture, because
 * `takeFrame` records the size that turns fractions into pixels. Sessions otherwise end through
 * `close` or when their thread is removed.
 */
import { randomUUID } from 'node:crypto'
import type {
  DeviceAccess,
  DeviceActionRequest,
  DeviceActionResult,
  DeviceAttachRequest,
  DeviceEntry,
  DeviceFrame,
  DeviceInventory,
  DeviceSession,
} from '../../renderer/contracts/records/hosts/device.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { type Adb, findAdb, noAdb } from './adb.ts'
import { controlDevice } from './controlDevice.ts'
import { parseDevices } from './listDevices.ts'
import { typeText } from './typingLine.ts'

/**
 * The session objects are shared and changed in place: `takeFrame` sets `frame`, and `noteShown`
 * updates when the device was last seen.
 */
export type HeldDevice = DeviceSession & {
  threadId: string
  agentAccess: DeviceAccess | 'none'
  /** Whether the agent uses the device while no client shows it. */
  isUnseen?: boolean
  /** When a client last requested this session or a picture of its device. */
  shownAt: number
  /** How many clients watch the live picture. */
  viewers: number
  /**
   * The size of the newest picture, missing until the first one is taken.
   */
  frame?: { id: string; width: number; height: number }
}

const KEYS = { home: 3, back: 4, enter: 66, backspace: 67 }

/** Clients that show still pictures of a device request the next one within this time. */
const SHOWN_MS = 5000

/**
 * Without viewers, a session requested 4 seconds ago still counts as shown, and one requested 5
 * seconds ago doesn't.
 */
export const isShown = ({ viewers, shownAt }: HeldDevice) => viewers > 0 || Date.now() - shownAt < SHOWN_MS

export function noteShown(session: HeldDevice): void {
  session.isUnseen = false
  session.shownAt = Date.now()
}

export type DeviceSessions = ReturnType<typeof createDeviceSessions>

/**
 * Manages which Android devices and emulators a thread uses, and whether its user, its agent or both have
 * access to them.
 */
export function createDeviceSessions({ agentPath, signals }: Pick<HostContext, 'agentPath' | 'signals'>) {
  // A Map keeps the order of insertion, so `ofThread` lists the oldest session first and a caller
  // can take the last one as the newest.
  const sessions = new Map<string, HeldDevice>()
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
      // Only the ids count, in the order `adb` lists them; a change in a device's other details
      // keeps the generation. A failed read doesn't get this far, so the same list afterwards
      // still has the old number.
      if (ids !== known) generation += 1
      known = ids
      return { generation, platforms: [{ platform: 'android', status: 'ready' }, ios], devices }
    } catch (error) {
      // A failure becomes a status instead of an exception, so callers have to look at `platforms`
      // to tell it from having no devices.
      const diagnostic = error instanceof Error ? error.message : String(error)
      return {
        generation,
        platforms: [{ platform: 'android', status: 'unavailable', diagnostic }, ios],
        devices: [],
      }
    }
  }

  const shellOf = ({ id }: Pick<DeviceEntry, 'id'>) => {
    // Looked up when the shell is created, so a missing `adb` is reported before any line runs.
    const adb = requireAdb()
    return async (line: string) => (await adb(['-s', id, 'shell', line])).toString('utf8')
  }

  /**
   * Runs `work`. If that fails because the device is no longer connected, ends the session, so that clients
   * stop asking for pictures.
   */
  async function onDevice<Result>(session: HeldDevice, work: () => Promise<Result>): Promise<Result> {
    try {
      return await work()
    } catch (error) {
      // Other errors, such as a refused permission or a missing picture, say nothing about the
      // connection and pass through unchanged.
      if (!(error instanceof HostError) || error.code !== 'device_failed') throw error
      const { platforms, devices } = await readInventory()
      const isListed = devices.some(({ id }) => id === session.device.id)
      // The session ends only if a working `adb` no longer lists the device. If the list itself
      // can't be read, the device may still be there, so the first error is thrown and the session
      // stays.
      if (isListed || platforms[0]?.status !== 'ready') throw error
      sessions.delete(session.id)
      throw notFound('This device is no longer connected.')
    }
  }

  async function takeFrame(session: HeldDevice, signal?: AbortSignal): Promise<DeviceFrame> {
    // `exec-out` passes the bytes on unchanged, which a binary image needs.
    const picture = await requireAdb()(['-s', session.device.id, 'exec-out', 'screencap', '-p'], signal)
    // A PNG has its width at byte 16 and its height at byte 20, four bytes each, so 24 bytes are
    // the least that can be read below.
    if (picture.length < 24 || picture.readUInt32BE(0) !== 0x89504e47) {
      throw new HostError(502, 'no_picture', 'The device sent no image of its screen.')
    }
    const id = randomUUID()
    // Set only after the check, so a failed attempt keeps the previous size.
    session.frame = { id, width: picture.readUInt32BE(16), height: picture.readUInt32BE(20) }
    return { id, mimeType: 'image/png', base64: picture.toString('base64') }
  }

  async function act(session: HeldDevice, action: DeviceActionRequest): Promise<DeviceActionResult> {
    const shell = shellOf(session.device)
    /**
     * Converts fractions of the picture that was touched to pixels of the screen. Takes the screen's size
     * from the newest picture, because the device may have been rotated in between.
     */
    const pixels = (x: number, y: number) => {
      // With a frame of 1080 by 2400, the fractions 0.5 and 0.25 give `540 600`.
      if (!session.frame) throw new HostError(409, 'no_frame', 'Wait for an image of the screen first.')
      return `${Math.round(x * session.frame.width)} ${Math.round(y * session.frame.height)}`
    }
    switch (action.kind) {
      case 'start':
        return {}
      case 'control':
        // Handled before `controlDevice`, which refuses this type. It is a command to the
        // emulator's console and not to the device's shell, and it takes the longitude first.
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
        await typeText(shell, action.text)
        return {}
    }
  }

  // A Map may lose entries while it is iterated; the remaining ones are still visited.
  const stopListening = signals.onThreadRemoved((threadId) => {
    for (const session of sessions.values()) if (session.threadId === threadId) sessions.delete(session.id)
  })

  return {
    readInventory,
    shellOf,
    isOffered: () => findAdb(agentPath) !== undefined,
    ofThread: (threadId: string) => [...sessions.values()].filter((session) => session.threadId === threadId),

    // A session of another thread gives the same error as one that has ended, so an id works only
    // together with its own thread.
    require({ threadId, sessionId }: { threadId: string; sessionId: string }): HeldDevice {
      const session = sessions.get(sessionId)
      if (session?.threadId === threadId) return session
      throw notFound('This device session has ended.')
    },
    async open(
      threadId: string,
      request: Omit<DeviceAttachRequest, 'version'> & Pick<HeldDevice, 'isUnseen'>,
    ): Promise<HeldDevice> {
      const { deviceId, generation: seen, access, agentAccess, isUnseen = false } = request
      // Reads the list again, because that is what raises the generation if devices came or went
      // since the client looked. A device that is gone is reported as such before the generations
      // are compared.
      const inventory = await readInventory()
      const device = inventory.devices.find(({ id }) => id === deviceId)
      if (!device) throw notFound('This device is no longer connected.')
      if (seen !== inventory.generation) {
        throw new HostError(409, 'devices_changed', 'The list of devices has changed. Reload it.')
      }
      const id = randomUUID()
      // `shownAt` starts at the present, so a new session counts as shown for its first five
      // seconds even if no client has asked for it yet.
      const session: HeldDevice = {
        id,
        access,
        generation,
        device,
        threadId,
        agentAccess,
        isUnseen,
        shownAt: Date.now(),
        viewers: 0,
      }
      sessions.set(session.id, session)
      return session
    },
    close: (sessionId: string) => void sessions.delete(sessionId),

    takeFrame: (session: HeldDevice, signal?: AbortSignal) =>
      onDevice(session, () => takeFrame(session, signal)),
    /** Returns the device's own description of its screen. */
    async readScreen(session: HeldDevice, signal?: AbortSignal): Promise<string> {
      // Dumping to `/dev/tty` puts the XML into the command's output, so no file has to be fetched
      // from the device.
      const args = ['-s', session.device.id, 'exec-out', 'uiautomator', 'dump', '/dev/tty']
      return (await onDevice(session, () => requireAdb()(args, signal))).toString('utf8')
    },
    act: (session: HeldDevice, action: DeviceActionRequest) => onDevice(session, () => act(session, action)),
    stop: stopListening,
  }
}
