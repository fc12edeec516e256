import { useCallback, useState } from 'react'
import { translateErrorMessage } from '../text/describeError.ts'

/** The busy and error state of a form's action. `run` never rejects: the failure's text becomes `error`. */
export function useAsyncOperation() {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const run = useCallback((operation: () => Promise<unknown>): void => {
    setBusy(true)
    setError(null)
    operation()
      .catch((failure: unknown) => setError(translateErrorMessage(failure)))
      .finally(() => setBusy(false))
  }, [])
  return { busy, error, run }
}
