import { createStore } from 'zustand/vanilla'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type {
  DeviceAccess,
  DeviceActionRequest,
  DeviceControl,
  DeviceControlState,
  DeviceEntry,
  DeviceFrame,
  DeviceInventory,
  DeviceSession,
} from '../../../contracts/records/hosts/device.ts'
import { declaresCapability } from '../../../contracts/records/hosts/hostEnvironment.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import { withThreadDeviceClient } from '../deviceClient.ts'

export type DeviceWorkspaceState = {
  inventory?: DeviceInventory
  session?: DeviceSession
  frame?: DeviceFrame
  controls?: DeviceControlState
  /** The screen as text. */
  inspection?: string
  isBusy: boolean
  error?: string
  /** What to open once a device that is being started runs. */
  pendingOpen?: { deviceId: string; access: DeviceAccess }
}

export type DeviceWorkspaceModel = ReturnType<typeof createDeviceWorkspace>

/** The host has ended the session by itself, so there is nothing left to detach. */
const GONE = [401, 403, 404, 410]

const noSession = { session: undefined, frame: undefined, controls: undefined, inspection: undefined }

/**
 * One thread's hold on a device. Operations don't queue: a new one takes the place of the last, whose late results are
 * dropped, and a session that nobody waits for any more is given back at once.
 */
export function createDeviceWorkspace(threadId: string) {
  const store = createStore<DeviceWorkspaceState>()(() => ({ isBusy: false }))
  const { getState, setState } = store
  let isOver = false
  let latest = 0
  /** What the last picture failed with. Other errors stay until the user goes on. */
  let frameError: string | undefined

  const detach = (session: DeviceSession) =>
    withThreadDeviceClient(threadId, (client, id) => client.detachDevice(id, session.id))

  function report(error: unknown) {
    if (isOver) return
    const isGone = error instanceof RemoteRequestError && GONE.includes(error.status)
    setState({ error: translateErrorMessage(error), ...(isGone && noSession) })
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
    const inventory = await withThreadDeviceClient(threadId, async (client) => {
      if (!declaresCapability(await client.environment(), 'deviceWorkspace')) {
        throw new Error(t("This machine doesn't offer devices."))
      }
      return client.deviceInventory()
    })
    if (isWanted()) setState({ inventory })
  }

  async function release() {
    const { session } = getState()
    setState(noSession)
    if (session) await detach(session)
  }

  async function attach(device: DeviceEntry, access: DeviceAccess, isCurrent: () => boolean) {
    await release()
    const { inventory } = getState()
    if (!inventory || !isCurrent()) return
    const request = {
      version: 1 as const,
      generation: inventory.generation,
      deviceId: device.id,
      access,
      agentAccess: access,
    }
    const session = await withThreadDeviceClient(threadId, (client, id) =>
      client.attachDevice(id, request),
    ).catch((error: unknown) => {
      // Devices have come or gone since: the next try needs the new list.
      if (error instanceof RemoteRequestError && error.status === 409) ignoreFailure(readInventory())
      throw error
    })
    if (isCurrent()) setState({ session })
    else await detach(session)
  }

  const act = (session: DeviceSession, action: DeviceActionRequest) =>
    withThreadDeviceClient(threadId, (client, id) => client.deviceAction(id, session.id, action))

  /** Does something with the present session, unless it has ended meanwhile. */
  const withSession = (step: (session: DeviceSession, isStill: () => boolean) => Promise<unknown>) =>
    run(async (isCurrent) => {
      const { session } = getState()
      if (session) await step(session, () => isCurrent() && getState().session === session)
    })

  return {
    store,
    refresh: () => run((isCurrent) => readInventory(isCurrent)),
    /** Without marking the workspace busy: for the first read and while a device starts. */
    poll: () => readInventory().catch(report),
    open: (device: DeviceEntry, access: DeviceAccess) =>
      run(async (isCurrent) => {
        setState({ pendingOpen: undefined })
        if (device.state === 'running') await attach(device, access, isCurrent)
        else if (isCurrent()) setState({ pendingOpen: { deviceId: device.id, access } })
      }),
    release: () => run(release),

    async readFrame(): Promise<void> {
      const { session } = getState()
      if (!session) return
      const isStill = () => !isOver && getState().session === session
      try {
        const frame = await withThreadDeviceClient(threadId, (client, id) =>
          client.deviceFrame(id, session.id),
        )
        if (!isStill()) return
        setState({ frame, ...(frameError === getState().error && { error: undefined }) })
        frameError = undefined
      } catch (error) {
        if (!isStill()) return
        report(error)
        frameError = getState().error
      }
    },
    input: (action: DeviceActionRequest) => withSession((session) => act(session, action)),
    control: (control: DeviceControl) =>
      withSession(async (session, isStill) => {
        const canRead = session.device.controls?.actions.includes('read') === true
        let result = await act(session, { kind: 'control', version: 1, control })
        if (control.type === 'powerOff') {
          if (!isStill()) return
          await release()
          await readInventory()
          return
        }
        if (control.type !== 'read' && canRead) {
          result = await act(session, { kind: 'control', version: 1, control: { type: 'read' } })
        }
        if (isStill() && result.controls) setState({ controls: result.controls })
      }),
    inspect: () =>
      withSession(async (session, isStill) => {
        const { text } = await withThreadDeviceClient(threadId, (client, id) =>
          client.inspectDevice(id, session.id),
        )
        if (isStill()) setState({ inspection: text })
      }),
    closeInspection: () => setState({ inspection: undefined }),

    /** Reads what there is. Returns the end, which gives the device back. */
    begin(): () => void {
      isOver = false
      void this.poll()
      return () => {
        isOver = true
        const { session } = getState()
        if (session) ignoreFailure(detach(session))
        setState({ ...noSession, isBusy: false })
      }
    },
  }
}
