import { parseDocument } from 'yaml'
import { isRecord } from '../renderer/contracts/helpers/isRecord.ts'

/** Deeper than anybody writes. The parser takes a second for a few thousand brackets. */
const MAX_DEPTH = 32

/**
 * Some of the outermost entries of a YAML text. Only they are parsed: the text came with a repository, and the parser can
 * be kept busy for half a minute with a few hundred kilobytes. Nothing when they are longer than that allows.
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
    // An entry goes on with what is indented or empty, and a list may stand below its name.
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
    // References without an end.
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
