import type { RuntimeChange } from './threadFeed.ts'
import type { Outcome } from './turnOutcome.ts'

type Row = Pick<RuntimeChange, 'status' | 'attention' | 'errorMessage' | 'isStopped'>

/** A thread's row while its agent works, or waits for the user. */
export const rowAtWork = (asks: 'needs_approval' | 'needs_reply' | undefined): Row => ({
  status: asks ?? 'working',
  attention: asks ?? 'working',
})

export const ROW_ASLEEP: Row = { status: 'inactive', attention: 'none' }

/** Returns the status that the list of threads shows after a turn. */
export function rowAfter(outcome: Outcome): Row {
  switch (outcome.kind) {
    case 'failed':
    case 'unfinished':
      return { status: 'error', attention: 'error', errorMessage: outcome.message }
    case 'completed':
      return { status: 'idle', attention: 'none' }
    case 'cancelled':
      return { status: 'idle', attention: 'none', isStopped: !outcome.isOwn }
    case 'interrupted':
      return ROW_ASLEEP
  }
}
