import { useEffect, useState } from 'react'

/** The flag, but true for a while longer once it turns false: the time that an exit takes. */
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
