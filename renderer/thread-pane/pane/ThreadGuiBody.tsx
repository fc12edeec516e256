/*
 * Stacks the conversation, the bubble for a connecting agent and the composer with its docks. The
 * dock state is computed once here and used twice: the composer gets it to show the docks, and the
 * timeline gets from it what to hide and when the layout changes. The composer reports its inset
 * upwards, and the timeline gets it back as bottom space.
 */
import { type CSSProperties, useState } from 'react'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useThread } from '../../state/selectors/records.ts'
import { useComposerBubbleSlotStore } from '../../timeline/list/useComposerBubbleSlotStore.ts'
import { ThreadComposeDock } from '../compose/ThreadComposeDock.tsx'
import type { ThreadBodyProps } from './paneProps.ts'
import { ChatStatusBubble } from './status/ChatStatusBubble.tsx'
import { TimelineHost } from './TimelineHost.tsx'
import { useThreadDockState } from './useThreadDockState.ts'

export function ThreadGuiBody(props: ThreadBodyProps & { submitOnEnter?: boolean | undefined }) {
  // The fallback serves while the store has no record of the thread.
  const thread = useThread(props.threadId) ?? props.fallbackThread
  const docks = useThreadDockState(props.threadId)
  // A setting of 14 becomes 0.875rem, which is 17.5px if the browser's root font size is 20px.
  const fontSize = useSharedSettingsStore((settings) => settings.guiChatFontSize)
  const [composerInset, setComposerInset] = useState(0)
  // Used as the minimum height of the conversation area, so that it can't shrink below the row of
  // bubbles. Until a height is known, the minimum is 0.
  const bubblesHeight = useComposerBubbleSlotStore((state) => state.rowHeight[props.threadId])
  // The inset matters only in the compact layout. The hook stays on the left of `&&` so that it
  // runs on each render.
  const isOverlapped = useCompactLayout() && composerInset > 0
  return (
    <>
      <div
        className="relative flex flex-1 flex-col"
        // The font size in the settings is in pixels. Convert it to rem, so that messages also grow if the
        // user has enlarged the browser's text.
        style={
          { '--xv-chat-font-size': `${fontSize / 16}rem`, minHeight: bubblesHeight ?? 0 } as CSSProperties
        }
      >
        <TimelineHost
          thread={thread}
          hasSupplementaryContent={docks.todoDockState !== null || docks.goalDockState !== null}
          hiddenRuntimeItemId={docks.hiddenRuntimeItemId}
          layoutChangeToken={docks.dockLayoutToken}
          bottomInset={isOverlapped ? composerInset : undefined}
          onOpenProjectRelativePath={props.onOpenProjectRelativePath}
        />
      </div>
      <ConnectingBubble threadId={props.threadId} />
      <ThreadComposeDock {...props} docks={docks} onComposerInsetChange={setComposerInset} />
    </>
  )
}

/** Shows that an agent is being resumed. The conversation can't show that yet, because there is no turn. */
function ConnectingBubble({ threadId }: { threadId: string }) {
  // The bubble needs this slot to be drawn into, so nothing appears until the slot is registered,
  // even if the agent is already connecting.
  const slot = useComposerBubbleSlotStore((state) => state.status[threadId])
  // The selector returns a boolean, so changes to other threads' entries don't render this again.
  const isConnecting = useAppStore((state) => state.connectingThreadIds[threadId] !== undefined)
  return slot && isConnecting && <ChatStatusBubble slot={slot}>{t('Connecting')}</ChatStatusBubble>
}
