import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { ThreadStart } from '../../../contracts/records/threads/threadInput.ts'

/** Starts a thread's agent or resumes its session. With an empty prompt, the session is only resumed. */
export type LaunchRequest = {
  thread: Thread
  /** The folder that the agent works in: the thread's worktree, if it has one. */
  projectLocation: ProjectLocation
  prompt: string
  segments?: PromptSegment[]
} & Pick<
  ThreadStart,
  | 'initialSize'
  /** Id of a message that the timeline already shows. */
  | 'userMessageItemId'
  | 'modelSwitchItemId'
  | 'previousTurnModel'
  | 'questionAnswer'
  | 'clientContext'
  /** Set if the thread continues with another agent, in a new session. */
  | 'providerSwitch'
  | 'mentionHandoff'
>

export function isEmptyLaunch(request: LaunchRequest): boolean {
  const { prompt, segments, providerSwitch, userMessageItemId } = request
  return !prompt && !segments?.length && !providerSwitch && !userMessageItemId
}
