/**
 * Returns the letter that is pressed with Ctrl or Command. If the keyboard has another alphabet, the key's
 * position determines the letter, as for the browser's own shortcuts.
 */
export function commandLetter({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>): string {
  const place = /^\p{ASCII}+$/u.test(key) ? undefined : /^Key(.)$/.exec(code)?.[1]
  return (place ?? key).toLowerCase()
}
