import { parseJson } from '../../contracts/helpers/parseJson.ts'
import { clientEngine } from '../../runtime/engine/clientEngine.ts'
import { UnsupportedJsonValueError } from '../../runtime/engine/engineErrors.ts'
import { projectJsonSize } from '../../runtime/engine/jsonSize.ts'

/* Large records are read and written off the main thread, where they would hold up a frame. */

const LONG_TEXT = 32_768
/** The same length, at two bytes a character. */
const LARGE_VALUE_BYTES = 2 * LONG_TEXT

/** None for a text that isn't JSON: stored records may be damaged. */
export async function parseJsonText(text: string): Promise<unknown> {
  try {
    if (text.length >= LONG_TEXT) return await clientEngine.parseJson(text)
  } catch {
    // A busy engine says nothing about the text.
  }
  return parseJson(text)
}

/** Rejects for a value that would not come back from its text unchanged. */
export async function stringifyRecord(value: unknown): Promise<string> {
  const size = projectJsonSize(value, LARGE_VALUE_BYTES - 1)
  if (size.ok) return JSON.stringify(value)
  if (size.reason === 'too large') return clientEngine.stringifyJson(value)
  throw new UnsupportedJsonValueError(size.reason)
}
