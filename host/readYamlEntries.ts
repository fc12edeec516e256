import { parseDocument } from 'yaml'
import { isRecord } from '../renderer/contracts/helpers/isRecord.ts'

/**
 * The maximum nesting of brackets, which no real file reaches. The parser needs a second for a few thousand.
 */
const MAX_DEPTH = 32

/**
 * Parses only the given top-level entries of a YAML text. The text comes from a repository and is untrusted:
 * a few hundred kilobytes can keep the parser busy for half a minute. Returns undefined if the entries are
 * too long or too deeply nested.
 */
export function readYamlEntries(
  text: string,
  names: readonly string[],
  maxLength: number,
): { fields: Record<string, unknown>; hasFault: boolean } | undefined {
  const wanted: string[] = []
  let length = 0
  let isWanted = false
  for (const line of text.split(/\r?\n/)) {
    // Indented and empty lines belong to the current entry, and so do list items without indentation.
    if (/^[^\s#-]/.test(line)) {
      const name = /^(["']?)([\w-]+)\1[ \t]*:(?=\s|$)/.exec(line)?.[2]
      isWanted = name !== undefined && names.includes(name)
    }
    if (!isWanted) continue
    length += line.length + 1
    if (length > maxLength) return undefined
    wanted.push(line)
  }
  const source = wanted.join('\n')
  if (isTooDeep(source)) return undefined
  const document = parseDocument(source, { logLevel: 'silent', prettyErrors: false, uniqueKeys: false })
  try {
    const fields: unknown = document.toJS()
    return { fields: isRecord(fields) ? fields : {}, hasFault: document.errors.length > 0 }
  } catch {
    // The text is invalid, because its aliases expand without end.
    return { fields: {}, hasFault: true }
  }
}

function isTooDeep(source: string): boolean {
  let depth = 0
  for (const character of source) {
    if (character === '[' || character === '{') depth += 1
    else if (character === ']' || character === '}') depth = Math.max(0, depth - 1)
    if (depth > MAX_DEPTH) return true
  }
  return false
}
