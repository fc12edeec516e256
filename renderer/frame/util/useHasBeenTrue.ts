import { useState } from 'react'

/** Whether the flag has ever been true. For content that is mounted on first use and then stays. */
export function useHasBeenTrue(flag: boolean): boolean {
  const [hasBeen, setHasBeen] = useState(flag)
  if (flag && !hasBeen) setHasBeen(true)
  return flag || hasBeen
}
