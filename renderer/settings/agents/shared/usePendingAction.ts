import { useState } from 'react'
import { showFailure } from '../../../frame/toast/showFailure.ts'

/** Runs one thing at a time, tells which, and shows its failure. */
export function usePendingAction<Name extends string = string>() {
  const [pending, setPending] = useState<Name>()
  function run(name: Name, work: () => Promise<unknown>): void {
    if (pending !== undefined) return
    setPending(name)
    work()
      .catch(showFailure)
      .finally(() => setPending(undefined))
  }
  return [pending, run] as const
}
