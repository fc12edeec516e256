import { HostError } from '../http/hostError.ts'
import { quoteForDevice } from './adb.ts'

/**
 * Returns the command that types a text. `input text` reads `%s` as a space, and ends the text at a real
 * space. If the user's text itself contains `%s`, its two characters are typed separately, so that they don't
 * become a space.
 */
export const typingLine = (text: string): string =>
  text
    .split(/(?<=%)(?=s)/)
    .map((part) => `input text ${quoteForDevice(part.replaceAll(' ', '%s'))}`)
    .join(' && ')

/**
 * Types a text. Android only types the characters of its built-in keyboard, and stops at any other. Older
 * versions report that as a success.
 */
export async function typeText(shell: (line: string) => Promise<string>, text: string): Promise<void> {
  const line = typingLine(text)
  if (/^[ -~]*$/.test(text)) {
    await shell(line)
    return
  }
  const printed = await shell(`{ ${line}; } 2>&1 || echo Exception`)
  if (!printed.includes('Exception')) return
  throw new HostError(
    422,
    'not_on_keyboard',
    'Only the characters of an English keyboard can be typed on this device from here.',
  )
}
