import { useState } from 'react'
import type { PrMergeStateSummary } from './mergeState.ts'

/**
 * The user's permission to merge despite a block. It is only valid for the rule that it was given for, since
 * another one may start to block.
 */
export function useMergeBypass({
  bypassLabel,
  needsAdmin,
}: Pick<PrMergeStateSummary, 'bypassLabel' | 'needsAdmin'>) {
  const [agreedTo, setAgreedTo] = useState<string>()
  const bypass = agreedTo === bypassLabel
  return {
    bypass,
    asAdmin: bypass && needsAdmin,
    setBypass: (isOn: boolean) => setAgreedTo(isOn ? bypassLabel : undefined),
  }
}
