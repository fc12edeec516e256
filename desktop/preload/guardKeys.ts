type Keys = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

/**
 * The keys of the browser's own shortcuts that are never wanted here: new tab, new window, close, reload,
 * print, save, open file, view source, downloads.
 */
const BROWSER_KEYS = /^[tnwrpsouj]$/i

/**
 * The characters that keys type with Shift. The next line has the characters of the same keys without Shift,
 * because saved shortcuts contain those.
 */
const SHIFTED = '~!@#$%^&*()_+{}|:"<>?'
const UNSHIFTED = "`1234567890-=[]\\;',./"

/**
 * Disables the browser's own shortcuts. `takesKey` gets each key first, and returns true if it has handled
 * the key.
 */
export function guardKeys(isMac: boolean, takesKey: (event: KeyboardEvent) => boolean): void {
  addEventListener(
    'keydown',
    (event) => {
      if (takesKey(event)) {
        event.preventDefault()
        return event.stopImmediatePropagation()
      }
      // Browsers recognize their shortcuts by the key's position if the keyboard layout isn't Latin.
      const letter = /^\p{ASCII}+$/u.test(event.key) ? event.key : event.code.replace('Key', '')
      const isBrowsers = (isMac ? event.metaKey : event.ctrlKey) && !event.altKey && BROWSER_KEYS.test(letter)
      if (!isBrowsers && event.key !== 'F5') return
      // Block the browser's shortcut only after the client has handled the key, because the client ignores
      // events whose default action was prevented. An element may stop the event from reaching the window, so
      // listen at each element on its way.
      const done = new AbortController()
      for (const target of event.composedPath()) {
        target.addEventListener(
          'keydown',
          (seen) => {
            if (seen === event && (target === window || event.cancelBubble)) event.preventDefault()
          },
          { signal: done.signal },
        )
      }
      setTimeout(() => done.abort())
    },
    { capture: true },
  )
}

/** Shortcuts are written like "Ctrl+Shift+Space". */
export function matchesChord(chord: string, keys: Keys): boolean {
  const parts = chord.toLowerCase().split(/\+(?!$)/)
  const key = parts.pop()
  const held = { ctrl: keys.ctrlKey, meta: keys.metaKey, alt: keys.altKey, shift: keys.shiftKey }
  return (
    Object.entries(held).every(([modifier, isHeld]) => parts.includes(modifier) === isHeld) &&
    // `key` differs from the character in the shortcut while Shift or Alt is pressed. So also compare the
    // character without Shift, and the name of the physical key.
    [
      keys.key,
      UNSHIFTED.charAt(SHIFTED.indexOf(keys.key)),
      keys.code.replace(/^(?:Key|Digit|Arrow)/, ''),
    ].some((name) => name.toLowerCase() === key)
  )
}
