import { useState } from 'react'
import { showFailure } from '../../../frame/toast/showFailure.ts'

/**
 * Runs one action at a time, returns the name of the running one and shows its error. `run` resolves to
 * whether the action succeeded.
 */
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
