import type { ReviewTarget } from '../reviewTarget.ts'
import {
  type ActionPhase,
  type GitReviewPanelState,
  useGitReviewActionStore,
} from '../useGitReviewActionStore.ts'

type Panel = Pick<ReviewTarget, 'storeKey'>
type Flag = Extract<keyof GitReviewPanelState, `is${string}`>

/** Lets the action that has locked the checkout report its progress. */
export type ActionPhaseHandle = {
  /** Moves on to the next phase, and keeps the checkout locked. */
  advance: (next: ActionPhase) => void
  /** Sets the flag during the work, so that the button of this action shows the progress. */
  withFlag: <Result>(flag: Flag, work: () => Promise<Result>) => Promise<Result>
}

const store = useGitReviewActionStore.getState

export const patchPanel = ({ storeKey }: Panel, fields: Partial<GitReviewPanelState>): void =>
  store().patch(storeKey, fields)

/**
 * Locks the checkout during the work. Does nothing while another action has locked it, because buttons are
 * disabled then. Toasts and dialogs stay enabled, so they set `waits` to run their action afterwards.
 */
export async function withActionPhase(
  panel: Panel,
  phase: ActionPhase,
  work: (handle: ActionPhaseHandle) => Promise<void>,
  { waits = false } = {},
): Promise<void> {
  const { storeKey } = panel
  while (!store().beginActionPhase(storeKey, phase)) {
    if (!waits) return
    await untilFree(storeKey)
  }
  let held = phase
  try {
    await work({
      advance(next) {
        if (next !== held && store().transitionActionPhase(storeKey, held, next)) held = next
      },
      async withFlag(flag, step) {
        patchPanel(panel, { [flag]: true })
        try {
          return await step()
        } finally {
          patchPanel(panel, { [flag]: false })
        }
      },
    })
  } finally {
    store().clearActionPhase(storeKey, held)
  }
}

function untilFree(storeKey: string): Promise<void> {
  return new Promise((resolve) => {
    const stop = useGitReviewActionStore.subscribe(({ panels }) => {
      if (panels[storeKey]?.actionPhase) return
      stop()
      resolve()
    })
  })
}
