import { useState } from 'react'
import { showFailure } from '../../../frame/toast/showFailure.ts'

/** Runs one thing at a time, tells which, and shows its failure. `run` answers whether it worked. */
export function usePendingAction<Name extends string = string>() {
  const [pending, setPending] = useState<Name>()
  async function run(name: Name, work: () => Promise<unknown>): Promise<boolean> {
    if (pending !== undefined) return false
    setPending(name)
    try {
      await work()
      return true
    } catch (error) {
      showFailure(error)
      return false
    } finally {
      setPending(undefined)
    }
  }
  return [pending, run] as const
}
