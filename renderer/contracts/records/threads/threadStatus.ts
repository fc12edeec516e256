import { isTurnActiveStatus, type Thread, type ThreadStatus } from './thread.ts'

/** Whether the agent is starting or working. False while it waits for the user in the middle of a turn. */
export function isActiveThreadStatus(status: ThreadStatus): boolean {
  return status === 'launching' || status === 'working'
}

/** Whether no turn is running, so that the thread can be moved or copied. */
export function isThreadAtRest(thread: Pick<Thread, 'status'>): boolean {
  return !isTurnActiveStatus(thread.status)
}

/**
 * Whether the thread can be copied. Terminal threads can't, because their conversation is only in the
 * terminal.
 */
export function isThreadForkEligible(thread: Pick<Thread, 'status' | 'presentationMode'>): boolean {
  return thread.presentationMode === 'gui' && isThreadAtRest(thread)
}
