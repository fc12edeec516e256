import { useState } from 'react'
import type { PrMergeStateSummary } from './mergeState.ts'

/** The user's leave to merge all the same. It holds for what it was given for: a rule may begin to block meanwhile. */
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
