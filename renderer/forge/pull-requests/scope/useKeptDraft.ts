import { useState } from 'react'

/** A text that is being written. It outlasts a reload and a look at another tab, but not the window. */
export function useKeptDraft(key: string): [text: string, change: (text: string) => void] {
  const storageKey = `quorvane-pr-text:${key}`
  const [held, setHeld] = useState(() => ({ key, text: read(storageKey) }))
  const text = held.key === key ? held.text : read(storageKey)
  function change(next: string): void {
    setHeld({ key, text: next })
    try {
      if (next) sessionStorage.setItem(storageKey, next)
      else sessionStorage.removeItem(storageKey)
    } catch {
      // Without storage it lasts as long as its field.
    }
  }
  return [text, change]
}

function read(storageKey: string): string {
  try {
    return sessionStorage.getItem(storageKey) ?? ''
  } catch {
    return ''
  }
}
