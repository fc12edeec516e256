import { useRef, useState } from 'react'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { useIsDiscardingExperiment } from '../askToDiscardExperiment.tsx'

/** `crown` means that a winner is chosen, by the user or by an agent. */
export type ExperimentOperation = 'crown' | 'merge' | 'discard' | 'cleanup' | 'pr'
export type RunOperation = (operation: ExperimentOperation, action: () => Promise<unknown>) => void

/**
 * The operation that is running in the view. Only one runs at a time. This includes a discard that the user
 * has started in the sidebar.
 */
export function useOperation(experimentId: string): {
  operation: ExperimentOperation | undefined
  run: RunOperation
} {
  const [operation, setOperation] = useState<ExperimentOperation>()
  const isDiscarding = useIsDiscardingExperiment(experimentId)
  /** A ref, because the user may press again before the next render. */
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
