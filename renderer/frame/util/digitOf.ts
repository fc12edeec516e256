/**
 * Returns the value of a text that is a single digit of any script, such as a full-width one, which Japanese
 * keyboards type, or an Arabic one.
 */
export function digitOf(text: string): number | undefined {
  const digit = text.normalize('NFKC')
  if (!/^\p{Nd}$/u.test(digit)) return undefined
  // Unicode has the digits of each script in a row, from 0 to 9.
  const code = digit.codePointAt(0)!
  let zero = code
  while (/\p{Nd}/u.test(String.fromCodePoint(zero - 1))) zero -= 1
  return (code - zero) % 10
}
