import { useEffect, useState } from 'react'

const CONFIRMATION_MS = 1500

/** For a button that briefly says "Copied": whether it does now, and a function that starts it. */
export function useCopied(): [isCopied: boolean, confirmCopy: () => void] {
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setCopied(false), CONFIRMATION_MS)
    return () => clearTimeout(timer)
  }, [isCopied])
  return [isCopied, () => setCopied(true)]
}
