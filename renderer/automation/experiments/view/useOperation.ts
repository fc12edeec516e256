import { useRef, useState } from 'react'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { useIsDiscardingExperiment } from '../askToDiscardExperiment.tsx'

/** Judging counts as `crown`. */
export type ExperimentOperation = 'crown' | 'merge' | 'discard' | 'cleanup' | 'pr'
export type RunOperation = (operation: ExperimentOperation, action: () => Promise<unknown>) => void

/** What the view waits for, one thing at a time. A discard may also have been asked for in the sidebar. */
export function useOperation(experimentId: string): {
  operation: ExperimentOperation | undefined
  run: RunOperation
} {
  const [operation, setOperation] = useState<ExperimentOperation>()
  const isDiscarding = useIsDiscardingExperiment(experimentId)
  /** A second press may come before the next render. */
  const isRunning = useRef(false)
  return {
    operation: isDiscarding ? 'discard' : operation,
    run(next, action) {
      if (isRunning.current || isDiscarding) return
      isRunning.current = true
      setOperation(next)
      action()
        .finally(() => {
          isRunning.current = false
          setOperation(undefined)
        })
        .catch(showFailure)
    },
  }
}
