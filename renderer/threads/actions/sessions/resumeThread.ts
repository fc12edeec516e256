import { startTransition } from 'react'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { isReadOnlyHost } from '../../../projects/machines/useHostRight.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { isSideChatOrThreadWindow } from '../../../runtime/bridge.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { useThreadWindowsStore } from '../../../state/app/threadWindows.ts'
import type { AppState } from '../../../state/app/types.ts'
import { isDraftPaneId } from '../../../state/drafts/draftPaneId.ts'

/** Resumes the agent of a thread whose session has ended, by queuing a launch for the thread's pane. */
export function resumeThread(threadId: string): void {
  if (isResumedElsewhere(threadId)) return
  releaseAutoResumeHold(threadId)
  const state = useAppStore.getState()
  const thread = state.threads.find(({ id }) => id === threadId)
  if (!thread || !canResume(thread) || isStarting(state, threadId)) return
  // Don't resume threads of a host that only allows reading. It would refuse, which would look like a failure
  // of the thread.
  if (isReadOnlyHost(thread.remoteServerId)) return
  if (isHostAway(thread)) return resumeWithHost(thread)
  const { sessionRef, canResumeWithConfig, presentationMode } = thread
  const isChat = presentationMode === 'gui'
  startTransition(() => {
    state.updateThreadRuntime(threadId, {
      status: isChat ? 'idle' : 'launching',
      attention: 'none',
      canResumeWithConfig: canResumeWithConfig || sessionRef !== undefined,
      ...(sessionRef && { sessionRef }),
    })
    if (isChat) state.beginThreadConnecting(threadId)
  })
  state.queueThreadLaunch(threadId, '')
}

const isHostAway = ({ remoteServerId }: Pick<Thread, 'remoteServerId'>) =>
  remoteServerId !== undefined && remoteServers.getState().runtime[remoteServerId]?.status !== 'online'

const awaitingHost = new Set<string>()

/**
 * Resumes the thread once its host is online. Until then, it would only fail and show an error in the thread.
 */
function resumeWithHost({ id, remoteServerId }: Thread): void {
  if (awaitingHost.has(id)) return
  awaitingHost.add(id)
  const unsubscribe = remoteServers.subscribe(() => {
    if (isHostAway({ remoteServerId })) return
    unsubscribe()
    awaitingHost.delete(id)
    const { view } = useAppStore.getState()
    if (view.kind === 'thread' && view.panes.includes(id)) resumeThread(id)
  })
}

/**
 * Whether the thread's agent can be started again. A terminal can always start from scratch. A conversation
 * needs its earlier session, because the agent would lose the context without it.
 */
function canResume({ status, presentationMode, sessionRef, canResumeWithConfig }: Thread): boolean {
  return (
    status === 'inactive' && (presentationMode !== 'gui' || sessionRef !== undefined || canResumeWithConfig)
  )
}

/** A thread with its own window is resumed by that window. */
function isResumedElsewhere(threadId: string): boolean {
  return !isSideChatOrThreadWindow() && useThreadWindowsStore.getState().ownWindowThreadIds.has(threadId)
}

function isStarting({ pendingThreadLaunches, connectingThreadIds }: AppState, threadId: string): boolean {
  return pendingThreadLaunches[threadId] !== undefined || connectingThreadIds[threadId] !== undefined
}

let resumesShownThreads = true

/**
 * Sets whether opening a thread resumes its agent. Disabled while it is unknown which agents are still
 * running.
 */
export function setAutoResumeInactiveThreads(isOn: boolean): void {
  resumesShownThreads = isOn
}

export function isAutoResumeOn(): boolean {
  return resumesShownThreads
}

export function resumeVisibleInactiveThreads(): void {
  const { view, threads } = useAppStore.getState()
  if (!resumesShownThreads || view.kind !== 'thread') return
  for (const paneId of view.panes) {
    const isInactive = threads.some(({ id, status }) => id === paneId && status === 'inactive')
    if (isInactive && !isDraftPaneId(paneId)) resumeUnlessHeld(paneId)
  }
}

export function resumeUnlessHeld(threadId: string): void {
  if (resumesShownThreads && !holds.has(threadId)) resumeThread(threadId)
}

/** Functions that let a thread resume again after it was opened only for reading, keyed by thread. */
const holds = new Map<string, () => void>()

/**
 * Keeps the agent of a shown thread inactive until it is resumed explicitly. Call right before
 * the thread is shown.
 */
export function holdAutoResume(threadId: string): void {
  releaseAutoResumeHold(threadId)
  const unsubscribe = useAppStore.subscribe((state) => {
    const isShown = state.view.kind === 'thread' && state.view.panes.includes(threadId)
    const thread = state.threads.find(({ id }) => id === threadId)
    const isAsleep = thread === undefined || thread.status === 'inactive'
    if (!isShown || !isAsleep || isStarting(state, threadId)) releaseAutoResumeHold(threadId)
  })
  holds.set(threadId, unsubscribe)
}

export function releaseAutoResumeHold(threadId: string): void {
  holds.get(threadId)?.()
  holds.delete(threadId)
}
