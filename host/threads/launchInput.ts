import type { ThreadInput, ThreadStart } from '../../renderer/contracts/records/threads/threadInput.ts'

export type SwitchedInput = Pick<ThreadInput, 'config' | 'modelSwitchItemId'> &
  Pick<Partial<ThreadStart>, 'agentKind' | 'providerSwitch' | 'previousTurnModel'>

export type LaunchInput = Omit<ThreadInput, 'threadId'> &
  SwitchedInput & {
    /** Another agent worked on this thread before. */
    isHandoff?: boolean
  }

/**
 * A message stands in the history before an agent gets it. Should none get it, since the agent can't start, is stopped or
 * dies with the host, the history says so, and the user can send it again.
 */
export type UnheardMessage = {
  itemId: string
  input: LaunchInput
  /** Nobody is about to hand it over any more, and the history says so. */
  isGivenUp?: true
}
