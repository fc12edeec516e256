import { useEffect, useState } from 'react'

export type Loaded<Value> =
  | { status: 'loading'; value?: undefined }
  | { status: 'ready'; value: Value }
  | { status: 'failed'; value?: undefined; error: unknown }

const LOADING = { status: 'loading' } as const

/** What a read gives. Each new `load` function begins anew, so keep it stable; late answers of the old are dropped. */
export function useLoaded<Value>(load: (() => Promise<Value>) | undefined): Loaded<Value> {
  const [settled, setSettled] = useState<{ load: unknown; result: Loaded<Value> }>()
  useEffect(() => {
    let isWanted = true
    load?.().then(
      (value) => isWanted && setSettled({ load, result: { status: 'ready', value } }),
      (error: unknown) => isWanted && setSettled({ load, result: { status: 'failed', error } }),
    )
    return () => void (isWanted = false)
  }, [load])
  return settled && settled.load === load ? settled.result : LOADING
}
