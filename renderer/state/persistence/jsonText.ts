import { parseJson } from '../../contracts/helpers/parseJson.ts'
import { clientEngine } from '../../runtime/engine/clientEngine.ts'
import { UnsupportedJsonValueError } from '../../runtime/engine/engineErrors.ts'
import { projectJsonSize } from '../../runtime/engine/jsonSize.ts'

/* Large records are parsed and stringified off the main thread, where they would delay a frame. */

const LONG_TEXT = 32_768
/** `LONG_TEXT` in bytes, at two bytes per character. */
const LARGE_VALUE_BYTES = 2 * LONG_TEXT

/** Returns undefined for text that isn't valid JSON, since stored records may be damaged. */
export async function parseJsonText(text: string): Promise<unknown> {
  try {
    if (text.length >= LONG_TEXT) return await clientEngine.parseJson(text)
  } catch {
    // The background parser may fail for other reasons than invalid text, so parse the text here instead.
  }
  return parseJson(text)
}

/** Rejects values with content that JSON can't represent, such as functions and maps. */
export async function stringifyRecord(value: unknown): Promise<string> {
  const size = projectJsonSize(value, LARGE_VALUE_BYTES - 1)
  if (size.ok) return JSON.stringify(value)
  if (size.reason === 'too large') return clientEngine.stringifyJson(value)
  throw new UnsupportedJsonValueError(size.reason)
}
