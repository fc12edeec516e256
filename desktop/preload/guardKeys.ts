type Keys = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

/**
 * New tab, new window, close, reload, print, save the page, open a file, its source, downloads: the browser's meaning is
 * never the one that is wanted here.
 */
const BROWSER_KEYS = /^[tnwrpsouj]$/i

/** Recorded chords name the key, not what it types with Shift. */
const SHIFTED = '~!@#$%^&*()_+{}|:"<>?'
const UNSHIFTED = "`1234567890-=[]\\;',./"

/** Keeps the browser's own shortcuts from acting, and offers every key to the shell's shortcut first. */
export function guardKeys(isMac: boolean, takesKey: (event: KeyboardEvent) => boolean): void {
  addEventListener(
    'keydown',
    (event) => {
      if (takesKey(event)) {
        event.preventDefault()
        return event.stopImmediatePropagation()
      }
      // Under another alphabet, the browser goes by the place of the key.
      const letter = /^\p{ASCII}+$/u.test(event.key) ? event.key : event.code.replace('Key', '')
      const isBrowsers = (isMac ? event.metaKey : event.ctrlKey) && !event.altKey && BROWSER_KEYS.test(letter)
      if (!isBrowsers && event.key !== 'F5') return
      // Only after the client has had the key, which leaves alone what is prevented already. Controls stop keys
      // on their way up, so wherever it stops is the end.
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

/** Chords are written like "Ctrl+Shift+Space". */
export function matchesChord(chord: string, keys: Keys): boolean {
  const parts = chord.toLowerCase().split(/\+(?!$)/)
  const key = parts.pop()
  const held = { ctrl: keys.ctrlKey, meta: keys.metaKey, alt: keys.altKey, shift: keys.shiftKey }
  return (
    Object.entries(held).every(([modifier, isHeld]) => parts.includes(modifier) === isHeld) &&
    // With Shift or Alt the character is another than the one on the key.
    [
      keys.key,
      UNSHIFTED.charAt(SHIFTED.indexOf(keys.key)),
      keys.code.replace(/^(?:Key|Digit|Arrow)/, ''),
    ].some((name) => name.toLowerCase() === key)
  )
}
