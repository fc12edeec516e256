import type { TurnState } from '../../renderer/contracts/records/threads/runtimeEvent.ts'

/** Whether a turn was stopped by the user (`cancelled`) or by the end of the host (`interrupted`). */
export type StoppedAs = 'cancelled' | 'interrupted'

/** How a turn ended. */
export type Outcome =
  | { kind: 'completed' }
  /** The model refused, or reached a limit of length or steps. */
  | { kind: 'unfinished'; reason: string; message: string }
  | Failure
  /** `isOwn`: the agent cancelled the turn by itself. */
  | { kind: 'cancelled'; isOwn?: true }
  | { kind: 'interrupted' }

export type Failure = {
  kind: 'failed'
  /** Shown to the user. */
  message: string
  /**
   * The error in the agent's own words. If the agent has already sent the same text as its answer, that
   * answer is removed.
   */
  told?: string | undefined
  isSignedOut?: boolean
}

/** The state for the timeline, where a refusal or a reached limit is an ordinary end. */
export const stateOf = ({ kind }: Outcome): TurnState => (kind === 'unfinished' ? 'completed' : kind)
