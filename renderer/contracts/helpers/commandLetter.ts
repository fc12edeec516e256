/**
 * The letter that is pressed with Ctrl or Command. On a keyboard of another alphabet the key's place decides, as it does
 * for the browser's own shortcuts.
 */
export function commandLetter({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>): string {
  const place = /^\p{ASCII}+$/u.test(key) ? undefined : /^Key(.)$/.exec(code)?.[1]
  return (place ?? key).toLowerCase()
}
