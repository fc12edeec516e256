import type { ThreadInput, ThreadStart } from '../../renderer/contracts/records/threads/threadInput.ts'

export type SwitchedInput = Pick<ThreadInput, 'config' | 'modelSwitchItemId'> &
  Pick<Partial<ThreadStart>, 'agentKind' | 'providerSwitch' | 'previousTurnModel'>

export type LaunchInput = Omit<ThreadInput, 'threadId'> &
  SwitchedInput & {
    /** Another agent worked on this thread before. */
    isHandoff?: boolean
  }

/**
 * A message that is in the history, but that no agent has received yet. If the agent can't start, is stopped
 * or dies with the host, the history shows it as unsent, and the user can send it again.
 */
export type UndeliveredMessage = {
  itemId: string
  input: LaunchInput
  /** No agent will get this message unless the user sends it again. The history shows it as unsent. */
  isGivenUp?: true
}
