import { type ChangeEvent, useCallback, useEffect, useRef, useState } from 'react'

/**
 * Edits a stored text. Saves when the field loses the focus or is removed, and with `restMs` also after a
 * pause in typing. Saves nothing unless the user has typed: some texts are written to several machines, and
 * would replace a different text there.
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
    // Reloading the page doesn't blur the field, and a phone may discard a hidden page. So save before that,
    // because no request can be sent afterwards.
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
