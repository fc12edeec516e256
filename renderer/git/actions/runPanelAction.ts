import type { Review } from '../reviewTarget.ts'
import {
  type ActionPhase,
  type GitReviewPanelState,
  useGitReviewActionStore,
} from '../useGitReviewActionStore.ts'

type Flag = Extract<keyof GitReviewPanelState, `is${string}`>

export type ActionPhaseHandle = {
  /** Goes on to the next step without letting go of the lock. */
  advance: (next: ActionPhase) => void
}

const store = useGitReviewActionStore.getState

export const patchPanel = ({ storeKey }: Review, fields: Partial<GitReviewPanelState>): void =>
  store().patch(storeKey, fields)

/** Holds the checkout's lock during the work. While another action holds it, nothing happens. */
export async function withActionPhase(
  { storeKey }: Review,
  phase: ActionPhase,
  work: (handle: ActionPhaseHandle) => Promise<void>,
): Promise<void> {
  if (!store().beginActionPhase(storeKey, phase)) return
  let held = phase
  try {
    await work({
      advance(next) {
        if (next !== held && store().transitionActionPhase(storeKey, held, next)) held = next
      },
    })
  } finally {
    store().clearActionPhase(storeKey, held)
  }
}

export async function withFlag<Result>(
  review: Review,
  flag: Flag,
  work: () => Promise<Result>,
): Promise<Result> {
  patchPanel(review, { [flag]: true })
  try {
    return await work()
  } finally {
    patchPanel(review, { [flag]: false })
  }
}
