import { HostError } from '../http/hostError.ts'
import { quoteForDevice } from './adb.ts'

/** The program takes `%s` for a blank, and a blank for the end of the text. One that the user wrote comes in two parts. */
export const typingLine = (text: string): string =>
  text
    .split(/(?<=%)(?=s)/)
    .map((part) => `input text ${quoteForDevice(part.replaceAll(' ', '%s'))}`)
    .join(' && ')

/** Android types what its built-in keyboard has, and breaks off over anything else; older ones call that a success. */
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
    'From here, the device takes only the characters of an English keyboard.',
  )
}
