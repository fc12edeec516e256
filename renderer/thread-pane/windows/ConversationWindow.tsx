/*
 * Starts up a window that shows a conversation: it connects to remote servers, hydrates the app
 * state and asks what the window is for. Until these are far enough along, it shows
 * `ConversationPending`, and then it calls `children` with the info. The background duties of the
 * window start once the state and the info are there, without waiting for a remote connection.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { AppProvider } from '../../frame/provider/AppProvider.tsx'
import { captureRendererException } from '../../frame/telemetry/crashReporting.ts'
import { listProjectWslDistros } from '../../projects/listProjectWslDistros.ts'
import { useRemoteServerConnection } from '../../remote/connect/useRemoteServerConnection.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { sendCountsWhenLeft } from '../../shell/analytics/sendCountsWhenLeft.ts'
import { acknowledgeSeenThreads } from '../../shell/effects/acknowledgeSeenThreads.ts'
import { readAgentStatuses } from '../../shell/layout/useStartupAgentStatuses.ts'
import { applyWindowPanelState } from '../../shell/windows/sideChats.ts'
import { useAppHydration } from '../../state/hydration/useAppHydration.ts'
import { ImageLightboxHost } from '../../timeline/media/ImageLightboxHost.tsx'
import { setSideChatPanelEntries } from '../side-chat/useSideChatPanelStore.ts'
import { ConversationPending } from './ConversationPending.tsx'
import { useKeybindingDispatcher } from '../../shell/keys/useKeybindingDispatcher.ts'

type Props<Info> = {
  /** Asks the desktop shell what this window is for. */
  readInfo: () => Promise<Info | null>
  /**
   * Sent along with the exception if `readInfo` fails.
   */
  featureArea: string
  isRemote: (info: Info) => boolean
  /**
   * A function, so that the content isn't created before the info exists.
   */
  children: (info: Info) => ReactNode
}

/**
 * The common root of the windows for threads and side chats. They don't manage the running agents, because
 * the main window does that.
 */
export function ConversationWindow<Info>({ readInfo, featureArea, isRemote, children }: Props<Info>) {
  const { initialConnectSettled } = useRemoteServerConnection()
  const { initialLoading } = useAppHydration({ runtimeOwner: false, prewarmFeatures: false })
  const [info, setInfo] = useState<Info | null>(null)
  // `readInfo` has to be the same function at each render, for example one defined at module
  // level. An inline one would ask the shell again after every render.
  useEffect(() => {
    readInfo().then(setInfo, (error: unknown) => captureRendererException(error, { featureArea }))
  }, [readInfo, featureArea])

  const isReady = !initialLoading && info !== null
  // Only a window for a remote thread waits for the first connection attempt to settle, so a slow
  // server doesn't hold up local ones.
  return (
    <AppProvider contentReady={isReady} syncWindowChrome={false}>
      <main className="flex h-full flex-col bg-content">
        {isReady && (initialConnectSettled || !isRemote(info)) ? children(info) : <ConversationPending />}
      </main>
      {isReady && <WindowDuties />}
      <ImageLightboxHost />
    </AppProvider>
  )
}

/**
 * Renders nothing. It is a component of its own so that its hooks start when the window is ready,
 * since hooks can't be called conditionally.
 */
function WindowDuties() {
  useKeybindingDispatcher()
  useEffect(acknowledgeSeenThreads, [])
  useEffect(() => sendCountsWhenLeft(), [])
  useEffect(() => ignoreFailure(readAgentStatuses(listProjectWslDistros())), [])
  // What the subscription returns becomes the cleanup of the effect. Without a bridge there is
  // neither.
  useEffect(
    () =>
      readBridge()?.onWindowPanelState?.((message) => {
        applyWindowPanelState(message, false)
        if (message.panels) setSideChatPanelEntries(null, message.panels, message.detachedIds)
      }),
    [],
  )
  return null
}
