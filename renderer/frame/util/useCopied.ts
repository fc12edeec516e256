import { useEffect, useState } from 'react'

const CONFIRMATION_MS = 1500

/** Returns whether a button currently says "Copied", and a function that makes it say so for a moment. */
export function useCopied(): [isCopied: boolean, confirmCopy: () => void] {
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setCopied(false), CONFIRMATION_MS)
    return () => clearTimeout(timer)
  }, [isCopied])
  return [isCopied, () => setCopied(true)]
}
