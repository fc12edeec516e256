import { useState } from 'react'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { interruptThread } from '../../threads/actions/input/interruptThread.ts'

/**
 * Asks each turn to stop only once. The button is enabled again when the thread's state has changed,
 * or if the request failed.
 */
export function useThreadInterrupt({ id, status, activeTurnStartedAt }: Thread) {
  const turn = `${status} ${activeTurnStartedAt}`
  const [stoppedTurn, setStoppedTurn] = useState<string>()
  if (stoppedTurn !== undefined && stoppedTurn !== turn) setStoppedTurn(undefined)
  const isInterrupting = stoppedTurn === turn
  async function interrupt() {
    setStoppedTurn(turn)
    if (!(await interruptThread(id))) setStoppedTurn((asked) => (asked === turn ? undefined : asked))
  }
  return { isInterrupting, handleInterrupt: () => void (isInterrupting || interrupt()) }
}
