/*
 * Keeps the pending choice of a merge, derives which controls are disabled, and starts the merge.
 * ask stores a method together with the current head commit; confirm clears that choice and then
 * merges, after a question if something would be left out.
 */
import { useState } from 'react'
import type { PrMergeMethod } from '../../../../contracts/records/git/pullRequest.ts'
import { askToConfirm } from '../../../../frame/controls/askToConfirm.ts'
import { t } from '../../../../frame/text/t.ts'
import { askToLeaveEditsOut } from '../../../../git/pullRequest/askToPushFirst.ts'
import { useMergeBypass } from '../../actions/useMergeBypass.ts'
import { usePrMergeState } from '../../actions/usePrMergeState.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'

export type PrMergeFlow = ReturnType<typeof usePrMergeFlow>

/**
 * The two steps of a merge: select a method, then confirm. New commits cancel the confirmation, because the
 * user hasn't seen them.
 */
export function usePrMergeFlow() {
  const { prKey, cacheKey, projectId, headSha: head, readOnly, actions } = usePrScope()
  const readiness = usePrMergeState(prKey, cacheKey, projectId)
  const [pending, setPending] = useState<{ method: PrMergeMethod; head: string | undefined }>()
  const { bypass, asAdmin, setBypass } = useMergeBypass(readiness)

  // If ask stored head "a" and the page now shows head "b", method is undefined and selected falls
  // back to the preferred method.
  const method = pending && pending.head === head ? pending.method : undefined
  const selected = method ?? readiness.preferredMethod
  const { isBlocked, canBypass, mergeMethods } = readiness
  // A blocked merge that can be bypassed keeps the trigger enabled, so that the user can reach the
  // bypass. The confirmation stays disabled until the bypass is set.
  const isOutOfReach = actions.prLoading || readOnly || mergeMethods.length === 0
  function dismiss(): void {
    setPending(undefined)
    setBypass(false)
  }
  // Works with selected, asAdmin and head from the render in which confirm was called, so the
  // dismiss just before it doesn't change what gets merged.
  async function mergeIfWanted(): Promise<void> {
    const leftOut = await actions.findLeftOut()
    if (!leftOut || (await ASK_TO_LEAVE_OUT[leftOut]())) await actions.handleMergePr(selected, asAdmin, head)
  }
  return {
    readiness,
    method,
    selected,
    bypass,
    setBypass,
    disabled: isOutOfReach || (isBlocked && !bypass),
    triggerDisabled: isOutOfReach || (isBlocked && !canBypass),
    merging: actions.pendingAction === 'merge',
    ask: (chosen: PrMergeMethod) => setPending({ method: chosen, head }),
    dismiss,
    confirm() {
      dismiss()
      void mergeIfWanted()
    },
  }
}

const ASK_TO_LEAVE_OUT = {
  commits: () =>
    askToConfirm({
      title: t('Merge without your last commits?'),
      body: t("This branch has commits that weren't pushed. The merge would leave them out."),
      confirmLabel: t('Merge'),
    }),
  edits: askToLeaveEditsOut,
}
