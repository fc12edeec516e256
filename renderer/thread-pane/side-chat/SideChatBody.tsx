/*
 * Renders a side chat under a title bar, either as a draft that has no thread yet or as the thread
 * it became. The surface state decides which: its thread id picks the conversation, otherwise a
 * known project picks the draft composer, and with neither a pending view stands in. Sending from
 * the draft goes through the state's `start`, and a bound thread that its host reports as absent
 * goes back to the draft. The title bar reads the same state, so moving or ending the chat works
 * on the current draft and thread.
 */
import { MessagesSquare, Minus, PictureInPicture, PictureInPicture2, X } from 'lucide-react'
import { useCallback, useEffect, useEffectEvent, useMemo } from 'react'
import { ClientContextCaptureProvider } from '../../composer/clientContextCapture.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { SideChatEntry } from '../../contracts/shell/sideChat.ts'
import { ThreadDraftView } from '../../drafts/ThreadDraftView.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../../runtime/bridge.ts'
import { hostAdapterFor, hostAdapterForConnection } from '../../remote/adapters/hostAdapterFor.ts'
import { PanelActivity } from '../../shell/chrome/PanelActivity.tsx'
import { StaticDndProvider } from '../../shell/drag/StaticDndProvider.tsx'
import { acknowledgeSeenThreads } from '../../shell/effects/acknowledgeSeenThreads.ts'
import { arePanesCovered } from '../../shell/overlays/useOverlayStack.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { type DraftContent, isEmptyDraft } from '../../state/drafts/draftContent.ts'
import { useProjectAgentStatuses } from '../../state/selectors/agentStatuses.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { resolveWorktreeLocation } from '../../threads/actions/input/locateThread.ts'
import { probeHostThreadPresence } from '../../threads/actions/outcomes/probeHostThreadPresence.ts'
import { resumeThread } from '../../threads/actions/sessions/resumeThread.ts'
import { ThreadPaneContainer } from '../pane/ThreadPaneContainer.tsx'
import { ConversationPending } from '../windows/ConversationPending.tsx'
import { useThreadPresence } from '../windows/useThreadPresence.ts'
import { endSideChat } from './endSideChat.ts'
import { captureParentConversationContext } from './parentSnapshot.ts'
import { SideChatAgentSummary } from './SideChatAgentSummary.tsx'
import {
  type SideChatSurface,
  type SideChatSurfaceState,
  useSideChatSurfaceState,
} from './useSideChatSurfaceState.ts'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'

/**
 * Without `surface` the chat is treated as the content of a window, and without `visible` as
 * shown.
 */
type Props = { entry: SideChatEntry; surface?: SideChatSurface; visible?: boolean }

/** A side chat, in the side panel or as the whole content of a window. Key it by the side chat's id. */
export function SideChatBody({ entry, surface = 'window', visible = true }: Props) {
  const chat = useSideChatSurfaceState(entry, surface)
  const { threadId, project } = chat
  return (
    <div data-side-chat-surface={surface} className="flex size-full min-h-0 min-w-0 flex-col">
      <TitleBar entry={entry} isWindow={surface === 'window'} chat={chat} />
      <div className="min-h-0 flex-1">
        <PanelActivity visible={visible}>
          <StaticDndProvider>
            {threadId ? (
              <BoundThread
                threadId={threadId}
                source={entry.source}
                isWindow={surface === 'window'}
                onLost={chat.returnToDraft}
              />
            ) : project ? (
              <Draft project={project} source={entry.source} chat={chat} />
            ) : (
              <ConversationPending />
            )}
          </StaticDndProvider>
        </PanelActivity>
      </div>
    </div>
  )
}

/**
 * `isWindow` turns the move button around. The agent summary appears only in a window, and the
 * hide button only in the panel.
 */
function TitleBar({
  entry,
  isWindow,
  chat,
}: {
  entry: SideChatEntry
  isWindow: boolean
  chat: SideChatSurfaceState
}) {
  // This is the current selection, not the one in `entry`. The summary gets it in place of the
  // entry's, so it follows changes made in the draft.
  const { threadId, selection } = chat
  // A window hands back just its draft. The panel sends the whole entry, with the draft spread
  // over it so that current values win, and with the thread bound by now, which the entry may not
  // have had when it was created.
  const move = () =>
    isWindow
      ? callHost('attachSideChatWindow', chat.readDraft())
      : callHost('openSideChatWindow', {
          ...entry,
          ...chat.readDraft(),
          autoStart: false,
          existingThreadId: threadId,
        })
  return (
    <div className="quorvane-side-chat-title flex h-toolbar shrink-0 items-center gap-1 border-b border-border pr-2 pl-3">
      <div className="flex min-w-0 flex-1 items-baseline gap-2">
        <h2 className="truncate font-medium">{entry.title}</h2>
        {isWindow && <SideChatAgentSummary entry={{ ...entry, selection }} threadId={threadId} />}
      </div>
      <IconButton
        size="sm"
        label={isWindow ? t('Move the side chat to the panel') : t('Open the side chat in a window')}
        isDisabled={chat.busy}
        onPress={() => void move().catch(showFailure)}
      >
        {isWindow ? <PictureInPicture /> : <PictureInPicture2 />}
      </IconButton>
      {!isWindow && (
        <IconButton
          size="sm"
          label={t('Hide the side chat')}
          onPress={() => usePanelStore.setState({ sideChatPanelOpen: false })}
        >
          <Minus />
        </IconButton>
      )}
      <IconButton
        size="sm"
        label={t('End the side chat')}
        onPress={() =>
          void endSideChat(entry.source.id, threadId, hasOwnWords(chat.draftContent)).catch(showFailure)
        }
      >
        <X />
      </IconButton>
    </div>
  )
}

/** Whether the user has written anything. Quotes don't count, because the conversation still has them. */
const hasOwnWords = ({ segments, attachments }: DraftContent): boolean =>
  !isEmptyDraft({ attachments, segments: segments.filter((one) => one.kind !== 'text' || !one.selection) })

/**
 * The composer for a side chat that has no thread yet. It works in the source thread's worktree,
 * not in the project's own folder.
 */
function Draft({ project, source, chat }: { project: Project; source: Thread; chat: SideChatSurfaceState }) {
  // `source` is the copy held by the entry, so the store's record of the thread is preferred for
  // the worktree path. The copy serves when the store has no such thread.
  const worktreePath = useAppStore(
    ({ threads }) => (threadsById(threads).get(source.id) ?? source).worktreePath,
  )
  // Memoised so that the hook and the view below get the same project object until the project or
  // the path changes.
  const inWorktree = useMemo(
    () => ({ ...project, location: resolveWorktreeLocation(project.location, worktreePath) }),
    [project, worktreePath],
  )
  const { selection, composerId } = chat
  return (
    <div className="relative h-full">
      <EmptyState
        className="pointer-events-none absolute inset-x-0 top-0"
        icon={MessagesSquare}
        title={t('Ask without disturbing the thread.')}
        description={t('The agent here knows the conversation so far.')}
      />
      <ThreadDraftView
        {...useProjectAgentStatuses(inWorktree)}
        project={inWorktree}
        compact
        chatOnly
        hideHero
        submitOnEnter
        autoFocusComposer
        composerVariant="active"
        composerPlaceholder={t('Ask about this conversation')}
        submitLabel={t('Send')}
        draftSelection={{ initial: selection, onChange: chat.setSelection }}
        isolatedDraft={{ composerId, initialContent: chat.draftContent, onChange: chat.setDraftContent }}
        onStart={async ({ prompt, segments, agentKind, config }) => {
          // An instance belongs to the agent kind it was selected with. If the user switches from
          // kind A to kind B in the composer before sending, A's instance id is left out of the
          // start.
          const agentInstanceId = agentKind === selection.agentKind ? selection.agentInstanceId : undefined
          await chat.start(prompt, segments, {
            agentKind,
            config,
            ...(agentInstanceId && { agentInstanceId }),
          })
          // Reached only once `start` has resolved. If it rejects, the error goes to the draft
          // view instead.
          return 'accepted'
        }}
      />
    </div>
  )
}

function BoundThread({
  threadId,
  source,
  isWindow,
  onLost,
}: {
  threadId: string
  /**
   * The conversation that the side chat is about, not the side chat's own thread. Its server is
   * also where the side chat's thread is looked up.
   */
  source: Thread
  isWindow: boolean
  onLost: () => void
}) {
  const presence = useThreadPresence(
    threadId,
    source.remoteServerId,
    t("The side chat isn't available. Check the connection to the host and try again."),
  )
  const { present, error } = presence
  // An effect event calls the latest `onLost` without being a dependency, so a new callback from
  // the parent doesn't start another probe.
  const handleLost = useEffectEvent(onLost)
  // An error alone doesn't say that the thread is gone, because the connection may be down. The
  // host is asked, and until it answers "absent" the error stays on screen.
  useEffect(() => {
    if (error === undefined) return undefined
    // The probe can answer after the thread has changed or the view has closed. The cleanup clears
    // this flag, so a late answer can't send a different thread back to the draft.
    let isCurrent = true
    void isUnknownToHost(threadId, source.remoteServerId).then((isUnknown) => {
      if (isUnknown && isCurrent) handleLost()
    })
    return () => {
      isCurrent = false
    }
  }, [error, threadId, source.remoteServerId])
  // Waits for the thread to be present, and runs again if the thread or the surface changes.
  useEffect(() => {
    if (!present) return
    const { openThreadStandalone, requestComposerFocus } = useAppStore.getState()
    // Only in a window is the side chat the whole content, so the panel skips this.
    if (isWindow) openThreadStandalone(threadId)
    // Focus the composer if nothing has the focus, because the draft that had it was removed or the window is
    // new.
    if (document.activeElement === document.body) requestComposerFocus(threadId)
    resumeThread(threadId)
  }, [present, threadId, isWindow])
  // For the panel only. Whether overlays cover the panes is passed as a function, so it can be
  // read at the time of each check and not just when the effect runs. The returned value becomes
  // the effect's cleanup.
  useEffect(
    () => (present && !isWindow ? acknowledgeSeenThreads(threadId, () => !arePanesCovered()) : undefined),
    [present, threadId, isWindow],
  )
  // Kept stable for the same source, because a new function on each render would make all
  // consumers of the context render again.
  const capture = useCallback(() => captureParentConversationContext(source), [source])

  // The presence is passed on whole, so the pending view also receives the error.
  if (!present) return <ConversationPending {...presence} />
  return (
    <ClientContextCaptureProvider value={capture}>
      <ThreadPaneContainer threadId={threadId} paneCount={1} chatOnly />
    </ClientContextCaptureProvider>
  )
}

/**
 * True only when the host definitely reports the thread as absent, since the caller gives up the
 * thread on that answer.
 */
async function isUnknownToHost(threadId: string, remoteServerId: string | undefined): Promise<boolean> {
  // The host may know the thread by another id than the one used here. Server and remote id are
  // passed on together or not at all, so without a known remote id the adapter is looked up by the
  // local id alone.
  const remoteId = hostAdapterForConnection(remoteServerId)?.hostThreadId(threadId)
  const host = hostAdapterFor({
    id: threadId,
    ...(remoteServerId && remoteId !== undefined && { remoteServerId, remoteId }),
  })
  // With no adapter to ask, the answer is false and the thread is kept.
  return host !== undefined && (await probeHostThreadPresence(host, threadId)) === 'absent'
}
