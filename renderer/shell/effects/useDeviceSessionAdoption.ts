import { useEffect, useRef } from 'react'
import type { DeviceSession } from '../../contracts/records/hosts/device.ts'
import { declaresCapability } from '../../contracts/records/hosts/hostEnvironment.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { hostAdapterForThreadId } from '../../remote/adapters/hostAdapterFor.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useFocusedPaneId } from '../../state/selectors/panes.ts'
import { useThread } from '../../state/selectors/records.ts'

const REPEAT_MS = 2000

type HostAdapter = NonNullable<ReturnType<typeof hostAdapterForThreadId>>

/** Opens the view of a connected device when the focused thread's agent starts to control the device. */
export function useDeviceSessionAdoption(isEnabled: boolean): void {
  const thread = useThread(useFocusedPaneId())
  const threadId = thread?.id
  const isWorking = thread?.status === 'working'
  const isShown = usePanelStore((panels) => panels.deviceWorkspaceThreadId === threadId)
  const isPluginOn = useSharedSettingsStore(
    ({ installedPlugins }) => installedPlugins.devices?.enabled !== false,
  )
  const workingThreadId = useRef<string>(undefined)
  const lastAttempt = useRef<Promise<void>>(undefined)

  useEffect(() => {
    const hasJustStopped = !isWorking && workingThreadId.current === threadId
    workingThreadId.current = isWorking ? threadId : undefined
    if (!isEnabled || !threadId || isShown || !isPluginOn || !(isWorking || hasJustStopped)) return
    let isCurrent = true
    let timer: ReturnType<typeof setTimeout> | undefined
    const attempt = async () => {
      // Wait for the previous attempt, because it may still receive the device that this one would request.
      await lastAttempt.current
      if (!isCurrent) return
      // A failure is ignored, because the next attempt repeats the request.
      lastAttempt.current = adopt(threadId, () => isCurrent).catch(() => undefined)
      await lastAttempt.current
      if (isCurrent && isWorking) timer = setTimeout(attempt, REPEAT_MS)
    }
    void attempt()
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [isEnabled, threadId, isShown, isPluginOn, isWorking])
}

/**
 * The connections whose host has no devices (such as phones and simulators), doesn't show them, or never lets
 * agents use them. These hosts aren't asked again.
 */
const refusing = new Set<string>()
const asked = new Set<string>()

/**
 * Device sessions that weren't shown, because the turn had ended or the user had left the thread. They are
 * kept to show them later, because the host hands over each session only once.
 */
const unshown = new Map<string, DeviceSession>()

/** Checks the host's capabilities first, because the browser's console logs each refused request. */
async function lendsDevicesToAgents(host: HostAdapter): Promise<boolean> {
  if (asked.has(host.sessionKey)) return !refusing.has(host.sessionKey)
  const environment = await host.withClient((client) => client.environment())
  const { deviceWorkspace } = environment.capabilities
  const doesLend =
    declaresCapability(environment, 'deviceWorkspace') && deviceWorkspace?.agentSessions !== false
  asked.add(host.sessionKey)
  if (!doesLend) refusing.add(host.sessionKey)
  return doesLend
}

async function adopt(threadId: string, isCurrent: () => boolean): Promise<void> {
  const host = hostAdapterForThreadId(threadId)
  if (!host || refusing.has(host.sessionKey) || !(await lendsDevicesToAgents(host))) return
  const session =
    unshown.get(threadId) ??
    (await host
      .withClient((client) => client.adoptDeviceSession(host.hostId))
      .catch((error: unknown) => {
        if (error instanceof RemoteRequestError && [403, 404].includes(error.status))
          refusing.add(host.sessionKey)
      }))
  if (!session) return
  if (!isCurrent()) return void unshown.set(threadId, session)
  unshown.delete(threadId)
  const panels = usePanelStore.getState()
  if (panels.deviceWorkspaceThreadId !== threadId && useAppStore.getState().view.kind === 'thread') {
    return panels.openAdoptedDeviceWorkspace(threadId, session)
  }
  await host.withClient((client) => client.detachDevice(host.hostId, session.id))
}
