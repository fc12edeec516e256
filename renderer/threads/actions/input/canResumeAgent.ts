import type { Thread } from '../../../contracts/records/threads/thread.ts'

/**
 * Whether a message can start the thread's agent if it isn't running. A thread that its host doesn't know yet
 * must be launched instead.
 */
export const canResumeAgent = ({ sessionRef, canResumeWithConfig }: Thread): boolean =>
  sessionRef !== undefined || canResumeWithConfig
