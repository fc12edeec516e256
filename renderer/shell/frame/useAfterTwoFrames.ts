import { useEffect, useState } from 'react'

/**
 * Returns true two frames after `flag` became true, when the browser has painted the start of a transition.
 * Returns false as soon as `flag` is false.
 */
export function useAfterTwoFrames(flag: boolean): boolean {
  const [hasWaited, setHasWaited] = useState(false)
  if (!flag && hasWaited) setHasWaited(false)
  useEffect(() => {
    if (!flag) return
    let frame = requestAnimationFrame(() => (frame = requestAnimationFrame(() => setHasWaited(true))))
    return () => cancelAnimationFrame(frame)
  }, [flag])
  return flag && hasWaited
}
