import { useEffect, useRef, useState } from 'react'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { toast } from '../../frame/toast/toast.ts'

/**
 * Runs the long operation of a dialog. If it fails, the dialog stays open with the user's input. If the user
 * closes the dialog before the operation has ended, a failure is shown as a toast, and `onDone` isn't called,
 * because it would close whatever was opened after that.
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
