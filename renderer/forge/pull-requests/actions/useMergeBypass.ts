import { useState } from 'react'
import type { PrMergeStateSummary } from './mergeState.ts'

/**
 * Stores whether the user has chosen to merge although something blocks it. A choice to ignore optional
 * checks doesn't apply to rules that block the merge later.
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
