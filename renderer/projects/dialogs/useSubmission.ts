import { useState } from 'react'
import { translateErrorMessage } from '../../frame/text/describeError.ts'

/** A dialog's one long action. When it fails the dialog stays, with everything that was entered. */
export function useSubmission(unknownFailure: string, onDone: () => void) {
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string>()
  return {
    isBusy,
    error,
    clearError: () => setError(undefined),
    submit(work: () => Promise<unknown>) {
      if (isBusy) return
      setBusy(true)
      setError(undefined)
      work().then(onDone, (failure: unknown) => {
        setError(failure instanceof Error ? translateErrorMessage(failure) : unknownFailure)
        setBusy(false)
      })
    },
  }
}
