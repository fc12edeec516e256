import { isTurnActiveStatus, type Thread, type ThreadStatus } from './thread.ts'

/** Whether the agent itself is at work. One that waits for the user is not, though its turn goes on. */
export function isActiveThreadStatus(status: ThreadStatus): boolean {
  return status === 'launching' || status === 'working'
}

/** Whether the thread can be moved or copied without cutting a turn in two. */
export function isThreadAtRest(thread: Pick<Thread, 'status'>): boolean {
  return !isTurnActiveStatus(thread.status)
}

/** Terminal threads have no conversation of their own that could be copied. */
export function isThreadForkEligible(thread: Pick<Thread, 'status' | 'presentationMode'>): boolean {
  return thread.presentationMode === 'gui' && isThreadAtRest(thread)
}
