import { useCallback, useState } from 'react'
import { errorText } from '../text/errorText.ts'

/** Busy and error state around what a form does. `run` never rejects: the failure's text becomes `error`. */
export function useAsyncOperation() {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const run = useCallback((operation: () => Promise<unknown>): void => {
    setBusy(true)
    setError(null)
    operation()
      .catch((failure: unknown) => setError(errorText(failure)))
      .finally(() => setBusy(false))
  }, [])
  return { busy, error, run }
}
