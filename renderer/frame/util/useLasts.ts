import { useEffect, useState } from 'react'

/** True once the condition has held for so long: trouble that mends itself at once is no news. */
export function useLasts(condition: boolean, ms: number): boolean {
  const [hasLasted, setHasLasted] = useState(false)
  useEffect(() => {
    if (!condition) return
    const timer = setTimeout(() => setHasLasted(true), ms)
    return () => {
      clearTimeout(timer)
      setHasLasted(false)
    }
  }, [condition, ms])
  return condition && hasLasted
}
