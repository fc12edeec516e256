import { useEffect, useRef, useState } from 'react'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { toast } from '../../frame/toast/toast.ts'

/**
 * A dialog's one long action. When it fails the dialog stays, with everything that was entered. Where the dialog can be
 * left meanwhile, a failure is told beside it, and `onDone` isn't called: it would close what was opened since.
 */
export function useSubmission(unknownFailure: string, onDone: () => void) {
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string>()
  const isShown = useRef(false)
  useEffect(() => {
    isShown.current = true
    return () => {
      isShown.current = false
    }
  }, [])
  return {
    isBusy,
    error,
    clearError: () => setError(undefined),
    submit(work: () => Promise<unknown>) {
      if (isBusy) return
      setBusy(true)
      setError(undefined)
      work().then(
        () => isShown.current && onDone(),
        (failure: unknown) => {
          const text = failure instanceof Error ? translateErrorMessage(failure) : unknownFailure
          if (!isShown.current) toast.danger(text)
          setError(text)
          setBusy(false)
        },
      )
    },
  }
}
