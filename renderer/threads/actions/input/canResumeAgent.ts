import type { Thread } from '../../../contracts/records/threads/thread.ts'

/** Whether a message may start the thread's agent, should it not run. One that the host has yet to hear of needs a launch. */
export const canResumeAgent = ({ sessionRef, canResumeWithConfig }: Thread): boolean =>
  sessionRef !== undefined || canResumeWithConfig
