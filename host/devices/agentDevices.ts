import type {
  DeviceAccess,
  DeviceActionRequest,
  DeviceActionResult,
  DeviceEntry,
  DeviceFrame,
} from '../../renderer/contracts/records/hosts/device.ts'
import { describeScreen } from './describeScreen.ts'
import { type DeviceSessions, type HeldDevice, isShown } from './deviceSessions.ts'

/**
 * The devices that one thread's agent may use: those that the user shares with it, and those that it opens
 * itself, which the user then sees. The agent gets the messages of thrown errors.
 */
export class AgentDevices {
  readonly #devices: DeviceSessions
  readonly #threadId: string
  readonly #closing = new AbortController()
  readonly closed = this.#closing.signal

  constructor(devices: DeviceSessions, threadId: string) {
    this.#devices = devices
    this.#threadId = threadId
  }

  async list(): Promise<(DeviceEntry & { access?: DeviceAccess })[]> {
    const { platforms, devices } = await this.#devices.readInventory()
    const diagnostic = platforms.find(({ diagnostic: reason }) => reason)?.diagnostic
    if (diagnostic) throw new Error(diagnostic)
    return devices.map((device) => {
      const access = this.#sessionOn(device.id)?.agentAccess
      return access && access !== 'none' ? { ...device, access } : device
    })
  }

  async open(name: string): Promise<HeldDevice> {
    const { generation, devices } = await this.#devices.readInventory()
    const device = devices.find((each) => each.id === name || each.name === name)
    if (!device) throw new Error(`No device is called "${name}". See list_devices.`)
    const known = this.#sessionOn(device.id)
    if (known?.agentAccess === 'none') throw new Error('The user keeps this device to themselves.')
    return (
      known ??
      this.#devices.open(this.#threadId, {
        generation,
        deviceId: device.id,
        access: 'control',
        agentAccess: 'control',
        isUnseen: true,
      })
    )
  }

  picture(name: string | undefined, gone: AbortSignal): Promise<DeviceFrame> {
    return this.#devices.takeFrame(this.#use(name, 'view'), gone)
  }

  async outline(name: string | undefined, gone: AbortSignal): Promise<string> {
    const session = this.#use(name, 'view')
    // The picture also provides the screen's size, which later taps need.
    const [screen] = await Promise.all([
      this.#devices.readScreen(session, gone),
      this.#devices.takeFrame(session, gone),
    ])
    return describeScreen(screen, true)
  }

  async act(name: string | undefined, action: DeviceActionRequest): Promise<DeviceActionResult> {
    const session = this.#use(name, 'control')
    if (!session.frame) await this.#devices.takeFrame(session)
    return this.#devices.act(session, action)
  }

  /** Returns the device with this name or id, or by default the one that was opened last. */
  #use(name: string | undefined, access: DeviceAccess): HeldDevice {
    this.closed.throwIfAborted()
    const session = this.#devices
      .ofThread(this.#threadId)
      .findLast(
        ({ agentAccess, device }) =>
          agentAccess !== 'none' && (!name || device.id === name || device.name === name),
      )
    if (!session) throw new Error('No such device is open to you. Open it with device_open.')
    if (access === 'control' && session.agentAccess !== 'control')
      throw new Error('The user lets you only look at this device.')
    // Check on each use whether a client still shows the device, because a window that was reloaded no longer
    // does.
    session.isUnseen ||= !isShown(session)
    return session
  }

  #sessionOn(deviceId: string): HeldDevice | undefined {
    return this.#devices.ofThread(this.#threadId).findLast(({ device }) => device.id === deviceId)
  }

  close(): void {
    this.#closing.abort()
  }
}
