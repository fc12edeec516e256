import { useEffect, useState } from 'react'

/** Returns false for the first frame. Use it to keep expensive parts out of the task that opens a screen. */
export function useIsAfterFirstFrame(): boolean {
  const [isAfter, setAfter] = useState(false)
  useEffect(() => {
    const frame = requestAnimationFrame(() => setAfter(true))
    return () => cancelAnimationFrame(frame)
  }, [])
  return isAfter
}
