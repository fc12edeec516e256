import { resolvePowerShellPath, type PathVariables } from './resolvePowerShellPath.ts'
import { powerShellWords, splitPowerShellTopLevel } from './splitPowerShellTopLevel.ts'

export type ContentRead = { paths: string[]; lines?: string }

const readCommands: ReadonlySet<string> = new Set(['get-content', 'gc', 'cat', 'type'])
const valueFlags =
  /^-(?:encoding|totalcount|first|head|tail|last|readcount|delimiter|filter|include|exclude|stream|credential|erroraction|ea)$/
/** Pipeline stages that only select from the text or print it. */
const printStages = /^(?:select-object|select|out-string|out-host|out-default|more)$/

/**
 * Returns undefined for a statement that reads no file, and null for one that does so in a way that can't be
 * analysed.
 */
export function powerShellContentRead(
  statement: string,
  variables: PathVariables,
): ContentRead | null | undefined {
  const [first = [], ...stages] = splitPowerShellTopLevel(statement, (char) => char === '|').map(
    powerShellWords,
  )
  if (!readCommands.has(first[0]?.toLowerCase() ?? '')) return undefined
  const argument = getContentPathArgument(first)
  const paths = splitPowerShellTopLevel(argument ?? '', (char) => char === ',').map((part) =>
    resolvePowerShellPath(part, variables),
  )
  const areKnown = paths.every((path) => path !== undefined && isValidPath(path))
  if (!areKnown || !stages.every(([name = '']) => printStages.test(name.toLowerCase()))) return null
  const lines = firstLines(first) ?? stages.map(selectObjectLineRange).find(Boolean)
  return { paths: paths as string[], ...(lines && { lines }) }
}

/** Returns the word that names the file, exactly as written in the script. */
export function getContentPathArgument(words: readonly string[]): string | undefined {
  for (let index = 1; index < words.length; index++) {
    const word = words[index]!
    const flag = word.toLowerCase()
    if (flag === '-path' || flag === '-literalpath') return words[index + 1]
    const inline = /^-(?:literal)?path:(.*)$/is.exec(word)?.[1]
    if (inline !== undefined) return inline
    if (valueFlags.test(flag)) index++
    else if (!flag.startsWith('-')) return word
  }
  return undefined
}

/** Parses stages such as `| Select-Object -Skip 9 -First 20`. */
export function selectObjectLineRange(words: readonly string[]): string | undefined {
  if (!/^select(?:-object)?$/i.test(words[0] ?? '')) return undefined
  const count = numberOf(words, 'first')
  const start = (numberOf(words, 'skip') ?? 0) + 1
  return count ? `${start}-${start + count - 1}` : undefined
}

export function isValidPath(path: string): boolean {
  return path.trim() !== '' && !/[\n*?<>|"]/.test(path)
}

/** Parses commands such as `Get-Content file -TotalCount 20`. */
function firstLines(words: readonly string[]): string | undefined {
  const count = numberOf(words, 'totalcount') ?? numberOf(words, 'first') ?? numberOf(words, 'head')
  return count ? `1-${count}` : undefined
}

function numberOf(words: readonly string[], flag: string): number | undefined {
  const index = words.findIndex((word) => new RegExp(`^-${flag}(?::|$)`, 'i').test(word))
  if (index < 0) return undefined
  const value = words[index]!.split(':')[1] ?? words[index + 1] ?? ''
  return /^\d+$/.test(value) ? Number(value) : undefined
}
