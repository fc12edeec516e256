import { type ChangeEvent, useCallback, useEffect, useRef, useState } from 'react'

/**
 * A field for a stored text. What is typed is written when the field is left or goes away, and with `restMs` also after
 * a pause. Passing through writes nothing: it would overwrite what other machines have.
 */
export function useEditedText(stored: string, write: (text: string) => void, restMs?: number) {
  const [typed, setTyped] = useState<string>()
  const pending = useRef<{ write: () => void; timer?: number }>(undefined)
  const flush = useCallback(() => {
    const edit = pending.current
    pending.current = undefined
    clearTimeout(edit?.timer)
    edit?.write()
  }, [])
  useEffect(() => {
    // A reload takes the page without leaving the field, and a phone may throw it away once it is out of sight. By then
    // requests don't get out any more.
    const listening = new AbortController()
    const { signal } = listening
    window.addEventListener('beforeunload', flush, { signal })
    document.addEventListener('visibilitychange', flush, { signal })
    return () => {
      listening.abort()
      flush()
    }
  }, [flush])

  return {
    value: typed ?? stored,
    onChange({ target: { value } }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>): void {
      setTyped(value)
      clearTimeout(pending.current?.timer)
      pending.current = {
        write: () => write(value),
        ...(restMs && { timer: window.setTimeout(flush, restMs) }),
      }
    },
    onBlur(): void {
      flush()
      setTyped(undefined)
    },
  }
}
