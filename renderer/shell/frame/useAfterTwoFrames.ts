import { useEffect, useState } from 'react'

/** Turns true two frames after the flag, when the start of a transition was painted. Turns false at once. */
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
