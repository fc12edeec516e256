import type { TurnState } from '../../renderer/contracts/records/threads/runtimeEvent.ts'

/** By a person, or by the end of the host. */
export type StoppedAs = 'cancelled' | 'interrupted'

/** What became of a piece of an agent's work. */
export type Outcome =
  | { kind: 'completed' }
  /** The model refused, or reached a limit of length or steps. */
  | { kind: 'unfinished'; reason: string; message: string }
  | Failure
  /** `isOwn`: the agent broke it off, and nobody had told it to. */
  | { kind: 'cancelled'; isOwn?: true }
  | { kind: 'interrupted' }

export type Failure = {
  kind: 'failed'
  /** For the user. */
  message: string
  /** The agent's own words, which it may have given as its answer before. */
  told?: string | undefined
  isSignedOut?: boolean
}

/** As the timeline has it, where a refusal is an ordinary end. */
export const stateOf = ({ kind }: Outcome): TurnState => (kind === 'unfinished' ? 'completed' : kind)
