/*
 * Reads paths, line ranges and skill names from the loosely structured data of tool calls. Agents
 * name the same argument differently, so the functions try lists of keys or patterns and return
 * undefined, or an empty list, if nothing fits.
 */
import { isRecord, type Fields } from '../../../../contracts/helpers/isRecord.ts'
import type { RuntimePayload } from '../../../../contracts/records/threads/runtimeEvent.ts'
import { firstText, trimmedText } from '../../items/payload.ts'

export function argumentPath(args: Fields): string | undefined {
  return firstText(
    args,
    'file_path',
    'filePath',
    'path',
    'notebook_path',
    'absolute_path',
    'absolutePath',
    'target_file',
    'filename',
  )
}

/**
 * Entries without a usable path are dropped, so the first result need not belong to the first
 * location.
 */
export function locationPaths({ locations }: RuntimePayload): string[] {
  if (!Array.isArray(locations)) return []
  return locations.flatMap((location) => (isRecord(location) ? (trimmedText(location.path) ?? []) : []))
}

const leadingVerb =
  /^(?:view|viewing|read|reading|open|opening|edit|editing|write|writing|create|creating|delete|deleting|remove|removing)(?:\s+file)?(?:\s*:\s*|\s+)/i

/** Extracts the path from a title such as "Read `src/app.ts`". Undefined for text such as "Read the docs". */
export function pathInText(text: string | undefined): string | undefined {
  const rest = text?.replace(leadingVerb, '').replace(/^[`'"]|[`'"]$/g, '') ?? ''
  // Spaces rule a text out. It also needs a slash or an ending such as ".ts", so "docs" alone is
  // not taken for a path.
  const looksLikePath = /^\S+$/.test(rest) && (/[/\\]/.test(rest) || /\.[a-z]\w{0,9}$/i.test(rest))
  // A web address contains slashes too, and would otherwise pass as a path.
  return looksLikePath && !/^[a-z]+:\/\//i.test(rest) ? rest : undefined
}

/**
 * The order matters: if a call has several of these keys, the first one with a number is used.
 */
const startKeys = [
  'offset',
  'line',
  'lineNumber',
  'start',
  'startLine',
  'start_line',
  'lineStart',
  'line_start',
]
const endKeys = ['end', 'endLine', 'end_line', 'lineEnd', 'line_end']

/** Returns the lines that a read call requests, as `10:50` or as one number. */
export function readLineRange(args: Fields): string | undefined {
  const givenStart = firstNumber(args, startKeys)
  const givenEnd = firstNumber(args, endKeys)
  const count = firstNumber(args, ['limit'])
  // An end alone is not enough for a range, because nothing says where reading starts.
  if (givenStart === undefined && count === undefined) return undefined
  const start = Math.max(1, givenStart ?? 1)
  // A given end wins over the limit and is never before the start. Otherwise offset 10 with limit
  // 41 gives 10 + 41 - 1 = 50, hence `10:50`. A limit of 0 leaves the end open, so only the start
  // is returned.
  const end =
    givenEnd !== undefined ? Math.max(start, givenEnd) : count && count > 0 ? start + count - 1 : undefined
  return end !== undefined && end !== start ? `${start}:${end}` : `${start}`
}

function firstNumber(args: Fields, keys: readonly string[]): number | undefined {
  // Numbers written as strings are passed over, as are NaN and infinity.
  return keys.map((key) => args[key]).find((value) => typeof value === 'number' && Number.isFinite(value)) as
    | number
    | undefined
}

/**
 * Returns the name of the skill whose instructions a path or title refers to. Reading a skill's instructions
 * means using the skill.
 */
export function skillNameFromPath(text: string): string | undefined {
  // Removes a leading verb, with line numbers if present, and then quotes, so that "View 10-50:
  // `skills/pdf/SKILL.md`" leaves just the path.
  const path = text
    .trim()
    .replace(/^(?:view(?:\s+\d+(?:[:-]\d+)?)?|reading|read|opening|open)(?::|\s)/i, '')
    .trim()
    .replace(/^['"`]+|['"`]+$/g, '')
  const parts = path.split(/[/\\]/).filter(Boolean)
  const skills = parts.findLastIndex((part) => part.toLowerCase() === 'skills')
  const name = parts.at(-2)
  // At least one folder has to lie between "skills" and the file. `skills/pdf/SKILL.md` has 3
  // parts after index 0 and gives "pdf", while `skills/SKILL.md` has only 2 and gives nothing.
  const isInside = skills >= 0 && parts.length - skills > 2 && parts.at(-1)?.toLowerCase() === 'skill.md'
  return isInside && name && !name.startsWith('.') ? name : undefined
}
