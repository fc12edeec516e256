import { quoteForDevice } from './adb.ts'

/** The program takes `%s` for a blank, and a blank for the end of the text. One that the user wrote comes in two parts. */
export const typingLine = (text: string): string =>
  text
    .split(/(?<=%)(?=s)/)
    .map((part) => `input text ${quoteForDevice(part.replaceAll(' ', '%s'))}`)
    .join(' && ')
