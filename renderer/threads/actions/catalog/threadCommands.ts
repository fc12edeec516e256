import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { PutAwayTerms } from '../../../contracts/records/threads/threadCommand.ts'
import { getThread } from '../../../state/selectors/records.ts'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { findExperimentByCandidateThread } from '../../../state/app/useExperimentsStore.ts'
import { PROMPT_MS } from '../outcomes/sendUntilReached.ts'
import { termsAsSeen, confirmStoppingAgents } from '../removal/confirmStoppingAgents.ts'
import { closeThreadSession } from '../sessions/closeThreadSession.ts'
import { finishThreadDone } from './finishThreadDone.ts'
import { withHostThreadCommand } from './withHostThreadCommand.ts'
import { closeThreadWindow } from '../navigation/routeWindowNavigation.ts'

/*
 * Commands for threads in a list. Each change is shown at once, whichever host owns the thread, and undone if
 * the host refuses it. Missing threads are ignored. Threads of an experiment can't be archived or marked as
 * done here.
 */

export function archiveThreadCommand(threadId: string): void {
  const thread = getThread(threadId)
  if (thread) confirmStoppingAgents([thread], (terms) => archiveThreadAtOnce(threadId, terms))
}

/** Archives a thread without asking the user whether its agent may be stopped. */
export function archiveThreadAtOnce(threadId: string, terms: PutAwayTerms): void {
  const thread = getThread(threadId)
  if (!thread || findExperimentByCandidateThread(threadId)) return
  const archive = () => useAppStore.getState().archiveThread(threadId)
  const closeWindow = () => closeThreadWindow(threadId)
  const command = (id: string) => ({ kind: 'archive' as const, threadId: id, ...terms })
  // The host may only confirm this much later. If the user has restored the thread meanwhile, keep its window
  // open.
  const closeUnlessRestored = () => getThread(threadId)?.archived !== false && closeWindow()
  if (withHostThreadCommand(thread, command, archive, { onSuccess: closeUnlessRestored })) return
  closeWindow()
  ignoreFailure(closeThreadSession(threadId)) // Opening the thread again stops a remaining agent.
  archive()
}

export function unarchiveThreadCommand(threadId: string): void {
  const thread = getThread(threadId)
  if (!thread) return
  const unarchive = () => useAppStore.getState().unarchiveThread(threadId)
  if (!withHostThreadCommand(thread, (id) => ({ kind: 'unarchive', threadId: id }), unarchive)) unarchive()
}

export function markThreadDoneCommand(threadId: string): void {
  if (!getThread(threadId)?.done) toggleThreadDoneCommand(threadId)
}

/**
 * Asks once whether to stop the agents of all these threads. If each thread had its own dialog, the second
 * one would close the first as if the user had declined.
 */
export function markThreadsDoneCommand(threads: readonly Thread[]): void {
  const open = threads.filter(({ id, done }) => !done && !findExperimentByCandidateThread(id))
  confirmStoppingAgents(open, (_terms, seen) => {
    for (const thread of open) setThreadDone(thread, true, termsAsSeen([thread], seen))
  })
}

export function toggleThreadDoneCommand(threadId: string): void {
  const thread = getThread(threadId)
  if (!thread || findExperimentByCandidateThread(threadId)) return
  if (thread.done) setThreadDone(thread, false, {})
  else confirmStoppingAgents([thread], (terms) => setThreadDone(thread, true, terms))
}

function setThreadDone(thread: Thread, done: boolean, terms: PutAwayTerms): void {
  const threadId = thread.id
  const { markThreadDone, unmarkThreadDone } = useAppStore.getState()
  const toggle = () => (done ? markThreadDone(threadId) : unmarkThreadDone(threadId))
  const finish = () => (done ? finishThreadDone(threadId) : undefined)
  const command = (id: string) => ({ kind: 'set-done' as const, threadId: id, done, ...terms })
  const pressedAt = Date.now()
  // When a thread is done, the host ends its agent itself. If the host's answer comes late, don't close
  // agents and terminals here, because they may belong to newer work.
  const finishUnlessLate = () => (Date.now() - pressedAt < PROMPT_MS ? finish() : undefined)
  if (withHostThreadCommand(thread, command, toggle, { onSuccess: finishUnlessLate })) return
  toggle()
  finish()
}

export function toggleThreadStarCommand(threadId: string): void {
  const thread = getThread(threadId)
  if (!thread) return
  const starred = !thread.starred
  const { starThread, unstarThread } = useAppStore.getState()
  const toggle = () => (starred ? starThread(threadId) : unstarThread(threadId))
  if (!withHostThreadCommand(thread, (id) => ({ kind: 'set-starred', threadId: id, starred }), toggle))
    toggle()
}

export function renameThreadCommand(threadId: string, title: string): void {
  const thread = getThread(threadId)
  if (!thread) return
  const rename = () => useAppStore.getState().renameThread(threadId, title)
  if (!withHostThreadCommand(thread, (id) => ({ kind: 'rename', threadId: id, title }), rename)) rename()
}
