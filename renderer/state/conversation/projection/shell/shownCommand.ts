import { commandName, parseShellLine, type ShellCommand } from './parseShellLine.ts'

/** Commands that only filter their input. */
const filters: ReadonlySet<string> = new Set(
  'cat head tail sort uniq wc less more nl cut tr column fold rev tac jq grep egrep fgrep rg sed'.split(' '),
)

/**
 * Returns the command whose output a line prints, and the filters for that output. Null if the line does
 * anything else, because a summary must never hide a command that matters.
 */
export function shownCommand(
  line: string,
): { words: string[]; settings: string[]; filters: string[][] } | null {
  const { commands, runsMore } = parseShellLine(line)
  const [first, ...others] = commands.filter((command) => !isIdle(command))
  if (!first || runsMore || first.redirects || !others.every(isFilter)) return null
  const words = withoutPrefix(first.words)
  const settings = first.words.slice(0, -words.length).filter((word) => word.includes('='))
  return writesFile(words) ? null : { words, settings, filters: others.map((command) => command.words) }
}

/** Whether the command is only the "|| true" that ignores a failure. */
function isIdle({ operator, words }: ShellCommand): boolean {
  return operator === '||' && (words[0] === 'true' || words[0] === ':')
}

function isFilter({ operator, words, redirects }: ShellCommand): boolean {
  return operator === '|' && !redirects && !writesFile(words) && filters.has(commandName(words))
}

const writingFlags = new Map([
  ['sed', /^(?:-[a-z]*i|--in-place)/i],
  ['gsed', /^(?:-[a-z]*i|--in-place)/i],
  ['sort', /^(?:-[a-z]*o|--output)/],
])

function writesFile(words: readonly string[]): boolean {
  return words.some((word) => writingFlags.get(commandName(words))?.test(word))
}

/** Removes variable assignments, and commands such as `env` that run another one unchanged. */
function withoutPrefix(words: readonly string[]): string[] {
  const start = words.findIndex((word) => !/^(?:\w+=.*|env|command|time|nohup)$/s.test(word))
  return start < 0 ? [...words] : words.slice(start)
}
