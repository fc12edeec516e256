import { useState } from 'react'
import type { PrMergeMethod } from '../../../../contracts/records/git/pullRequest.ts'
import { usePrMergeState } from '../../actions/usePrMergeState.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'

export type PrMergeFlow = ReturnType<typeof usePrMergeFlow>

/** Choosing a method, then confirming it. New commits take the question back: the user has not seen them. */
export function usePrMergeFlow() {
  const { prKey, cacheKey, projectId, headSha: head, readOnly, actions } = usePrScope()
  const readiness = usePrMergeState(prKey, cacheKey, projectId)
  const [pending, setPending] = useState<{ method: PrMergeMethod; head: string | undefined }>()
  const [bypass, setBypass] = useState(false)

  const method = pending && pending.head === head ? pending.method : undefined
  const selected = method ?? readiness.preferredMethod
  const { isBlocked, canBypass, mergeMethods } = readiness
  const isOutOfReach = actions.prLoading || readOnly || mergeMethods.length === 0
  function dismiss(): void {
    setPending(undefined)
    setBypass(false)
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
      void actions.handleMergePr(selected, bypass)
    },
  }
}
