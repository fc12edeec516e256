import { isUtf8 } from 'node:buffer'
import { HostError } from '../http/hostError.ts'

/** Removes the byte order mark that Windows editors add. JSON and TOML don't allow it. */
export const withoutByteOrderMark = (text: string): string => text.replace(/^\uFEFF/, '')

type Encoding = { decode: (bytes: Buffer) => string; encode: (text: string) => Buffer }

export const UTF_8: Encoding = {
  decode: (bytes) => new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes),
  encode: (text) => Buffer.from(text),
}

/**
 * Windows-1252, used by older Western files. Every byte maps to one character, so
 * decoding and encoding loses nothing.
 */
const WESTERN: Encoding = {
  // Decode as Latin-1, and replace the characters from 0x80 to 0x9f, which are the only ones that differ.
  decode: (bytes) =>
    bytes.toString('latin1').replace(/[\x80-\x9f]/g, (control) => WINDOWS_ONLY[control.charCodeAt(0) - 128]!),
  encode(text) {
    const known = westernCharacters()
    const unknown = Array.from(text).find((character) => !known.has(character))
    if (unknown === undefined) return Buffer.from(Array.from(text, (character) => known.get(character)!))
    throw new HostError(
      422,
      'character_not_in_encoding',
      `This file is in an older encoding that has no "${unknown}", so nothing was saved. Leave it out, or convert the file to UTF-8.`,
    )
  },
}

/** The characters of Windows-1252 from 0x80 to 0x9f. Five are undefined and stay control characters. */
const WINDOWS_ONLY = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ'

/** Maps each character of Windows-1252 to its byte. */
function westernCharacters(): Map<string, number> {
  const all = Buffer.from(Array.from({ length: 256 }, (_, byte) => byte))
  return new Map(Array.from(WESTERN.decode(all), (character, byte) => [character, byte]))
}

/** Returns undefined for binary files. */
export function encodingOf(bytes: Buffer): Encoding | undefined {
  if (bytes.includes(0)) return undefined
  if (isUtf8(bytes)) return UTF_8
  // Text files contain no control characters except tabs, line breaks, form feeds and escape codes.
  return bytes.some((byte) => byte < 32 && ![9, 10, 12, 13, 27].includes(byte)) ? undefined : WESTERN
}

/**
 * Decodes output that combines several files or names, such as diffs. Each line may have its own encoding.
 */
export function decodeLines(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString('utf8')
  let text = ''
  for (let start = 0, end = 0; start < bytes.length; start = end) {
    while (end < bytes.length && bytes[end] !== 10 && bytes[end] !== 0) end += 1
    // Decode each line together with its line break, or with the NUL that ends a file name.
    end += 1
    const line = bytes.subarray(start, end)
    text += isUtf8(line) ? line.toString('utf8') : WESTERN.decode(line)
  }
  return text
}
