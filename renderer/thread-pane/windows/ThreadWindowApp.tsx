/*
 * Shows a single thread in a window of its own, from asking the host which thread it is to closing
 * the window when the thread is gone. `ConversationWindow` handles the startup and then renders
 * the body with the info. There, `useThreadPresence` gets the thread, and its result decides
 * between the placeholder, the pane and closing. A voice conversation in this thread delays
 * closing until it has been stopped.
 */
import { useEffect } from 'react'
import { threadVoiceSession, useThreadVoiceStore } from '../../composer/voice/threadVoiceSession.ts'
import type { ThreadWindowInfo } from '../../contracts/shell/windows.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { useHasBeenTrue } from '../../frame/util/useHasBeenTrue.ts'
import { useGitRefresh } from '../../state/git/refresh/useGitRefresh.ts'
import { callHost } from '../../runtime/bridge.ts'
import { PaneDndProvider } from '../../shell/drag/PaneDndProvider.tsx'
import { useAppStore } from '../../state/app/store.ts'
import { useThreadWindowsStore } from '../../state/app/threadWindows.ts'
import { useThread } from '../../state/selectors/records.ts'
import { holdAutoResume, resumeThread } from '../../threads/actions/sessions/resumeThread.ts'
import { ThreadPaneContainer } from '../pane/ThreadPaneContainer.tsx'
import { ConversationPending } from './ConversationPending.tsx'
import { ConversationWindow } from './ConversationWindow.tsx'
import { useThreadPresence } from './useThreadPresence.ts'

/** The root of a window that shows one thread alone. */
export function ThreadWindowApp() {
  return (
    <ConversationWindow
      readInfo={readInfo}
      featureArea="thread-window"
      isRemote={({ remoteServerId }) => remoteServerId !== undefined}
    >
      {(info) => <ThreadWindowBody {...info} />}
    </ConversationWindow>
  )
}

/**
 * Stores the window's own thread id before returning, so it is set by the time the body first
 * renders.
 */
async function readInfo(): Promise<ThreadWindowInfo | null> {
  const info = await callHost('getThreadWindowInfo')
  if (info) useThreadWindowsStore.getState().setOwnWindowThreadIds([info.threadId])
  return info
}

function ThreadWindowBody({ threadId, remoteServerId, title }: ThreadWindowInfo) {
  const presence = useThreadPresence(threadId, remoteServerId, t('This thread no longer exists.'), {
    attachRemote: true,
  })
  const { present } = presence
  const thread = useThread(threadId)
  useGitRefresh(present, thread?.projectId)
  useEffect(() => guardConversationByVoice(threadId), [threadId])

  // `||` also skips an empty title, so the one from the window's info is used until the thread has
  // its own.
  const shownTitle = thread?.title || title
  useEffect(() => {
    document.title = shownTitle
  }, [shownTitle])

  // Stays true after the thread disappears, so `showThread` runs once per thread and not each time
  // it comes back.
  const wasPresent = useHasBeenTrue(present)
  useEffect(() => {
    if (wasPresent) showThread(threadId)
  }, [wasPresent, threadId])

  // A missing row alone isn't enough, because the hook then tries to fetch the thread again. The
  // window closes only when that fails too. A thread that was never present keeps its error and
  // the retry button.
  const isGone = wasPresent && !present && presence.error !== undefined
  useEffect(() => {
    if (isGone) closeWindow(threadId)
  }, [isGone, threadId])

  if (!present) return <ConversationPending {...presence} />
  return (
    <PaneDndProvider>
      <ThreadPaneContainer threadId={threadId} paneCount={1} surface="window" />
    </PaneDndProvider>
  )
}

function showThread(threadId: string): void {
  const { threads, openThreadStandalone, requestComposerFocus } = useAppStore.getState()
  const thread = threads.find(({ id }) => id === threadId)
  // A thread that isn't in the store is treated like an archived one, so it isn't resumed either.
  const isPutAway = !thread || thread.archived || thread.done
  // A done or archived thread is opened for reading, so don't let its pane start the agent again.
  if (isPutAway) holdAutoResume(threadId)
  // Has to come after the hold, because opening the thread is what lets its pane resume the agent.
  openThreadStandalone(threadId)
  requestComposerFocus(threadId)
  if (!isPutAway) resumeThread(threadId)
}

function closeWindow(threadId: string): void {
  callHost('closeThreadWindow', threadId).catch(showFailure)
}

/**
 * Ends a voice conversation before its window closes. The agent continues without the window, but the voice
 * conversation can't, so the host has to be told that it has ended.
 */
function guardConversationByVoice(threadId: string): () => void {
  // Cancels the closing, stops the voice session and then asks the host to close the window. If
  // stopping fails, the window stays open and the failure is shown.
  function hangUpFirst(event: BeforeUnloadEvent) {
    // A voice conversation in another thread, or none, doesn't hold this window back.
    if (useThreadVoiceStore.getState().threadId !== threadId) return
    event.preventDefault()
    threadVoiceSession.stop().then(() => closeWindow(threadId), showFailure)
  }
  window.addEventListener('beforeunload', hangUpFirst)
  return () => window.removeEventListener('beforeunload', hangUpFirst)
}
