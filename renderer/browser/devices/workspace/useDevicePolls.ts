import { useEffect, useEffectEvent } from 'react'
import { useStore } from 'zustand'
import { type DeviceWorkspaceModel, offersControl } from './createDeviceWorkspace.ts'

const ADOPTION_MS = 2000
const STARTING_MS = 2000
const FRAME_MS = 750
const CONTROLS_MS = 5000

type Sight = {
  /** Whether the panel or window shows the workspace, even if that window is hidden. */
  visible: boolean
  /** Whether the window that contains the workspace is visible. */
  isWatched: boolean
  isLive: boolean
}

/**
 * Polls the host for everything that changes by itself, but only while the user can see the result. The state
 * of foldable devices is also polled while the window is hidden.
 */
export function useDevicePolls(
  model: DeviceWorkspaceModel,
  { visible, isWatched, isLive }: Sight,
  isPressed: { readonly current: boolean },
): void {
  const { inventory, session, lendsToAgents } = useStore(model.store)
  const isInSight = visible && isWatched

  const isStarting = inventory?.devices.some(({ state }) => state === 'starting') === true
  useEffect(() => {
    if (!isInSight || session || !isStarting) return
    const timer = setTimeout(() => void model.poll(), STARTING_MS)
    return () => clearTimeout(timer)
  }, [model, isInSight, session, isStarting, inventory])

  useRepeated(isInSight && !session && lendsToAgents, ADOPTION_MS, () => model.adopt())
  useRepeated(isInSight && session !== undefined && !isLive, FRAME_MS, async (signal) => {
    // Don't change the picture while the user is pressing on it.
    if (!isPressed.current) await model.readFrame(signal)
  })
  const canFold =
    session?.access === 'control' &&
    offersControl(session.device, 'fold') &&
    offersControl(session.device, 'read')
  useRepeated(visible && canFold, CONTROLS_MS, () => model.readControls(isLive))
}

/** Opens the device that the user has selected as soon as it has started. */
export function usePendingOpen(model: DeviceWorkspaceModel, { visible, isWatched }: Sight): void {
  const { inventory, session, pendingOpen, isBusy } = useStore(model.store)
  useEffect(() => {
    if (!pendingOpen) return
    const forget = () => model.store.setState({ pendingOpen: undefined })
    if (!visible) return forget()
    if (!isWatched || session || isBusy) return
    const device = inventory?.devices.find(({ id }) => id === pendingOpen.deviceId)
    if (!device) forget()
    else if (device.state === 'running') void model.open(device, pendingOpen.access)
  }, [model, visible, isWatched, session, isBusy, pendingOpen, inventory])
}

/** Runs the work immediately, then again after each pause. Runs never overlap. */
function useRepeated(isWanted: boolean, pauseMs: number, work: (signal: AbortSignal) => Promise<void>): void {
  const run = useEffectEvent(work)
  useEffect(() => {
    if (!isWanted) return
    const ending = new AbortController()
    let timer: ReturnType<typeof setTimeout> | undefined
    const next = async () => {
      await run(ending.signal)
      if (!ending.signal.aborted) timer = setTimeout(next, pauseMs)
    }
    void next()
    return () => {
      ending.abort()
      clearTimeout(timer)
    }
  }, [isWanted, pauseMs])
}
