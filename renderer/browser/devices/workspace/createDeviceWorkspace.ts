import { createStore } from 'zustand/vanilla'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import {
  type DeviceAccess,
  type DeviceActionRequest,
  type DeviceControl,
  type DeviceControlState,
  type DeviceEntry,
  type DeviceFrame,
  type DeviceInventory,
  type DeviceSession,
  hasDeviceLivePreview,
} from '../../../contracts/records/hosts/device.ts'
import { declaresCapability } from '../../../contracts/records/hosts/hostEnvironment.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import { withThreadDeviceClient } from '../deviceClient.ts'
import type { DeviceStreamStatus } from '../kit/createDeviceStream.ts'
import { canDecodePictures } from '../kit/createPictureDecoder.ts'
import { SESSION_GONE } from '../sessionGone.ts'

/** The state that belongs to one device session, and is reset when that session ends. */
type SessionState = {
  session: DeviceSession | undefined
  frame: DeviceFrame | undefined
  controls: DeviceControlState | undefined
  /** A text description of what the device's screen shows. */
  inspection: string | undefined
  /** Whether the user has chosen still pictures although a live preview is available. */
  usesSnapshots: boolean
  streamStatus: DeviceStreamStatus
  /** Presses a button of the device. Set only while the live stream is connected. */
  pressButton: ((name: string) => void) | null
  /** The angle to which the device is folding. */
  foldTarget: number | undefined
  /** The angle at which the user is holding the hinge's slider. */
  heldAngle: number | undefined
  hasTools: boolean
  asksPowerOff: boolean
}

export type DeviceWorkspaceState = SessionState & {
  inventory?: DeviceInventory
  hasLivePreview: boolean
  /** Whether the host supports live pictures, but this browser can't decode them. */
  lacksDecoder: boolean
  /** Whether agents on this host can open device sessions. */
  lendsToAgents: boolean
  isBusy: boolean
  error?: string | undefined
  /** The device to open after it has started. */
  pendingOpen?: { deviceId: string; access: DeviceAccess } | undefined
  isFramed: boolean
  isTilted: boolean
}

export type DeviceWorkspaceModel = ReturnType<typeof createDeviceWorkspace>

const NO_SESSION: SessionState = {
  session: undefined,
  frame: undefined,
  controls: undefined,
  inspection: undefined,
  usesSnapshots: false,
  streamStatus: 'idle',
  pressButton: null,
  foldTarget: undefined,
  heldAngle: undefined,
  hasTools: false,
  asksPowerOff: false,
}

export const offersControl = ({ controls }: DeviceEntry, type: DeviceControl['type']): boolean =>
  controls?.actions.includes(type) === true

/**
 * Manages the device session of one thread. A new operation replaces the running one, whose late result is
 * ignored. If a session is no longer wanted when it opens, it is detached immediately.
 */
export function createDeviceWorkspace(threadId: string) {
  const store = createStore<DeviceWorkspaceState>()(() => ({
    ...NO_SESSION,
    hasLivePreview: false,
    lacksDecoder: false,
    lendsToAgents: false,
    isBusy: false,
    isFramed: false,
    isTilted: false,
  }))
  const { getState, setState } = store
  let isOver = false
  let latest = 0
  let isAdopting = false
  /**
   * The error that occurred when the last picture was loaded. It disappears with the next picture, while
   * other errors stay until the user's next action.
   */
  let frameError: string | undefined

  const detach = (session: DeviceSession) =>
    withThreadDeviceClient(threadId, (client, id) => client.detachDevice(id, session.id)).catch(
      (error: unknown) => {
        // Ignore the error if the session no longer exists, such as after the device was turned off.
        if (!(error instanceof RemoteRequestError && [404, 410].includes(error.status))) throw error
      },
    )

  function report(error: unknown) {
    if (isOver) return
    const isGone = error instanceof RemoteRequestError && SESSION_GONE.includes(error.status)
    setState({ error: translateErrorMessage(error), ...(isGone && NO_SESSION) })
    // The session may have ended because the device was disconnected, so reload the list of devices.
    if (isGone) ignoreFailure(readInventory())
  }

  async function run(operation: (isCurrent: () => boolean) => Promise<unknown>): Promise<void> {
    latest += 1
    const token = latest
    const isCurrent = () => !isOver && token === latest
    setState({ isBusy: true, error: undefined })
    try {
      await operation(isCurrent)
    } catch (error) {
      if (isCurrent()) report(error)
    }
    if (isCurrent()) setState({ isBusy: false })
  }

  async function readInventory(isWanted: () => boolean = () => !isOver) {
    const found = await withThreadDeviceClient(threadId, async (client) => {
      const environment = await client.environment()
      if (!declaresCapability(environment, 'deviceWorkspace')) {
        throw new Error(t("This machine doesn't support devices."))
      }
      return {
        inventory: await client.deviceInventory(),
        hasLivePreview: hasDeviceLivePreview(environment) && canDecodePictures(),
        lacksDecoder: hasDeviceLivePreview(environment) && !canDecodePictures(),
        lendsToAgents: environment.capabilities.deviceWorkspace?.agentSessions !== false,
      }
    })
    if (isWanted()) setState(found)
  }

  async function release() {
    const { session } = getState()
    setState(NO_SESSION)
    if (session) await detach(session)
  }

  async function attach(
    device: DeviceEntry,
    access: DeviceAccess,
    agentAccess: DeviceAccess | 'none',
    isCurrent: () => boolean,
  ): Promise<DeviceSession | undefined> {
    await release()
    const { inventory } = getState()
    if (!inventory || !isCurrent()) return
    const { generation } = inventory
    const request = { version: 1 as const, generation, deviceId: device.id, access, agentAccess }
    const session = await withThreadDeviceClient(threadId, (client, id) =>
      client.attachDevice(id, request),
    ).catch((error: unknown) => {
      // The request was based on an outdated list of devices, so reload the list for the next attempt.
      if (error instanceof RemoteRequestError && error.status === 409) ignoreFailure(readInventory())
      throw error
    })
    if (isCurrent()) return session
    await detach(session)
  }

  /** Starts a device through a short session that isn't shown to the user or shared with the agent. */
  async function start(device: DeviceEntry, isCurrent: () => boolean) {
    const session = await attach(device, 'control', 'none', isCurrent)
    if (!session) return
    try {
      await act(session, { kind: 'start' })
    } finally {
      await detach(session)
    }
    if (isCurrent()) await readInventory(isCurrent)
  }

  const act = (session: DeviceSession, action: DeviceActionRequest) =>
    withThreadDeviceClient(threadId, (client, id) => client.deviceAction(id, session.id, action))
  const actControl = async (session: DeviceSession, control: DeviceControl) =>
    (await act(session, { kind: 'control', version: 1, control })).controls

  /**
   * Runs an operation on the current session. Passes it a function that returns whether that session is still
   * current.
   */
  const withSession = (step: (session: DeviceSession, isStill: () => boolean) => Promise<unknown>) =>
    run(async (isCurrent) => {
      const { session } = getState()
      if (session) await step(session, () => isCurrent() && getState().session === session)
    })

  async function takeFrame(session: DeviceSession, signal?: AbortSignal): Promise<DeviceFrame> {
    return withThreadDeviceClient(threadId, (client, id) => client.deviceFrame(id, session.id, signal))
  }

  function setControls(controls: DeviceControlState, isLive: boolean) {
    const last = getState().controls
    const hasOtherDisplay =
      last?.activeDisplay && controls.activeDisplay && last.activeDisplay !== controls.activeDisplay
    setState({
      controls: { ...(last?.hingeAngle !== undefined && { hingeAngle: last.hingeAngle }), ...controls },
      ...(hasOtherDisplay && !isLive && { frame: undefined }),
    })
  }

  return {
    store,
    report,
    refresh: () => run((isCurrent) => readInventory(isCurrent)),
    /**
     * Reloads the devices without showing the workspace as busy. Used for the first load, and while a device
     * starts.
     */
    poll: () => readInventory().catch(report),

    open: (device: DeviceEntry, access: DeviceAccess) =>
      run(async (isCurrent) => {
        setState({ pendingOpen: undefined })
        if (device.state === 'running') {
          const session = await attach(device, access, access, isCurrent)
          if (session) setState({ session })
          return
        }
        await start(device, isCurrent)
        if (isCurrent()) setState({ pendingOpen: { deviceId: device.id, access } })
      }),
    start: (device: DeviceEntry) =>
      run((isCurrent) => {
        setState({ pendingOpen: undefined })
        return start(device, isCurrent)
      }),
    createFoldable: () =>
      run(async (isCurrent) => {
        const inventory = await withThreadDeviceClient(threadId, (client) => client.createDuoDevice())
        if (isCurrent()) setState({ inventory })
      }),
    release: () => run(release),

    /**
     * Takes over a session that the thread's agent has opened. After a failure, the next call tries again.
     */
    async adopt(): Promise<void> {
      if (isAdopting || getState().isBusy || getState().session) return
      isAdopting = true
      try {
        const session = await withThreadDeviceClient(threadId, (client, id) => client.adoptDeviceSession(id))
        if (!session) return
        // If the user has opened another session in the meantime, that one has priority, so release this one.
        if (isOver || getState().isBusy || getState().session) await detach(session)
        else setState({ session, usesSnapshots: false })
      } catch {
        // Ignore the failure, because the next call of `adopt` tries again.
      } finally {
        isAdopting = false
      }
    },

    async readFrame(signal?: AbortSignal): Promise<void> {
      const { session } = getState()
      if (!session) return
      const isStill = () => !isOver && !signal?.aborted && getState().session === session
      try {
        const frame = await takeFrame(session, signal)
        if (!isStill()) return
        setState({ frame, ...(frameError === getState().error && { error: undefined }) })
        frameError = undefined
      } catch (error) {
        if (!isStill()) return
        report(error)
        frameError = getState().error
      }
    },
    screenshot: () =>
      withSession(async (session, isStill) => {
        const frame = await takeFrame(session)
        if (!isStill()) return
        setState({ frame })
        const link = document.createElement('a')
        link.href = `data:${frame.mimeType};base64,${frame.base64}`
        link.download = `device-${frame.id}.${frame.mimeType === 'image/png' ? 'png' : 'jpg'}`
        link.click()
      }),
    input: (action: DeviceActionRequest) => withSession((session) => act(session, action)),

    control: (control: DeviceControl, isLive: boolean) =>
      withSession(async (session, isStill) => {
        if (control.type === 'fold') setState({ foldTarget: control.angle })
        try {
          let controls = await actControl(session, control)
          if (control.type === 'powerOff') {
            if (!isStill()) return
            await release()
            await readInventory()
            return
          }
          if (control.type !== 'read' && offersControl(session.device, 'read')) {
            controls = await actControl(session, { type: 'read' })
          }
          if (!isStill()) return
          if (controls) setState({ controls })
          // The old picture shows the device before folding, so remove it.
          if (control.type === 'fold' && !isLive) setState({ frame: undefined })
        } finally {
          if (control.type === 'fold') setState({ foldTarget: undefined })
        }
      }),
    /** Reads the device's state, because the user may also fold it by hand. */
    async readControls(isLive: boolean): Promise<void> {
      const { session } = getState()
      if (!session) return
      try {
        const controls = await actControl(session, { type: 'read' })
        if (controls && !isOver && getState().session === session) setControls(controls, isLive)
      } catch {
        // Ignore the failure, because the state is read again soon.
      }
    },

    inspect: () =>
      withSession(async (session, isStill) => {
        const { text } = await withThreadDeviceClient(threadId, (client, id) =>
          client.inspectDevice(id, session.id),
        )
        if (isStill()) setState({ inspection: text })
      }),

    /**
     * Loads the devices. If `adopted` is given, continues that session, which the thread's agent has opened.
     * Returns a function that closes the workspace and its session.
     */
    begin(adopted?: DeviceSession): () => void {
      isOver = false
      if (adopted) setState({ session: adopted })
      void this.poll()
      return () => {
        isOver = true
        const { session } = getState()
        if (session) ignoreFailure(detach(session))
        setState({ ...NO_SESSION, isBusy: false })
      }
    },
  }
}
