import { useEffect, useState } from 'react'

/** For what should not share one long task with the screen that opens around it. */
export function useIsAfterFirstFrame(): boolean {
  const [isAfter, setAfter] = useState(false)
  useEffect(() => {
    const frame = requestAnimationFrame(() => setAfter(true))
    return () => cancelAnimationFrame(frame)
  }, [])
  return isAfter
}
