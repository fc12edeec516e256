import { useEffect, useState } from 'react'

/** Returns the flag, but stays true for a while after it turns false, so that an exit animation can run. */
export function useLinger(flag: boolean, milliseconds: number): boolean {
  const [isLingering, setIsLingering] = useState(flag)
  if (flag && !isLingering) setIsLingering(true)
  useEffect(() => {
    if (flag) return
    const timer = setTimeout(() => setIsLingering(false), milliseconds)
    return () => clearTimeout(timer)
  }, [flag, milliseconds])
  return flag || isLingering
}
