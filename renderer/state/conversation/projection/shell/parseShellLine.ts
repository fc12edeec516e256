export type ShellCommand = {
  words: string[]
  /** Joins the command to the previous one. Empty for the first. */
  operator: '' | '|' | '||' | '&&' | ';' | '&'
  /** Whether the command writes its output to a file, or reads inline text such as a here-document. */
  redirects: boolean
}

export type ShellLine = {
  commands: ShellCommand[]
  /** Whether some words are the output of other commands, which may do anything. */
  runsMore: boolean
}

/** Splits a line into commands, and each command into words without their quotes. */
export function parseShellLine(line: string): ShellLine {
  const commands: ShellCommand[] = [{ words: [], operator: '', redirects: false }]
  let runsMore = false
  let word: string | undefined
  const endWord = () => {
    if (word !== undefined) commands.at(-1)!.words.push(word)
    word = undefined
  }

  for (let index = 0; index < line.length; index++) {
    const char = line[index]!
    const rest = line.slice(index, index + 2)
    if (char === "'") {
      const end = line.indexOf("'", index + 1)
      word = (word ?? '') + line.slice(index + 1, end < 0 ? undefined : end)
      index = end < 0 ? line.length : end
    } else if (char === '"') {
      const quoted = readDoubleQuoted(line, index + 1)
      word = (word ?? '') + quoted.text
      runsMore ||= quoted.runsMore
      index = quoted.end
    } else if (char === '\\' && index + 1 < line.length) {
      // A backslash before a letter is the separator of a Windows path, not an escape.
      const next = line[++index]!
      if (next !== '\n') word = (word ?? '') + (/\w/.test(next) ? char + next : next)
    } else if (char === '`' || rest === '$(' || rest === '<(' || rest === '>(') {
      runsMore = true
      word = (word ?? '') + char
    } else if (char === '>' || char === '<' || rest === '&>') {
      const redirection = readRedirection(line, index)
      // A digit right before the arrow, as in `2>file`, selects the output to redirect. It isn't a word of
      // the command.
      if (!/^\d$/.test(word ?? '')) endWord()
      word = undefined
      commands.at(-1)!.redirects ||= !redirection.isHarmless
      index = redirection.end
    } else if (/[|;&\n]/.test(char)) {
      endWord()
      const operator = rest === '||' || rest === '&&' ? rest : char === '\n' ? ';' : char
      index += operator.length - 1
      if (commands.at(-1)!.words.length > 0) {
        commands.push({ words: [], operator: operator as ShellCommand['operator'], redirects: false })
      }
    } else if (char === '#' && word === undefined) {
      const end = line.indexOf('\n', index)
      index = end < 0 ? line.length : end - 1
    } else if (/\s/.test(char)) {
      endWord()
    } else {
      word = (word ?? '') + char
    }
  }
  endWord()
  if (commands.at(-1)!.words.length === 0) commands.pop()
  return { commands, runsMore }
}

function readDoubleQuoted(line: string, start: number): { text: string; end: number; runsMore: boolean } {
  let text = ''
  let runsMore = false
  let index = start
  for (; index < line.length && line[index] !== '"'; index++) {
    const char = line[index]!
    if (char === '`' || (char === '$' && line[index + 1] === '(')) runsMore = true
    const isEscape = char === '\\' && /["\\$`\n]/.test(line[index + 1] ?? '')
    text += isEscape ? line[++index]! : char
  }
  return { text, end: index, runsMore }
}

/**
 * Parses a redirection. It is harmless if it discards an output, merges it with another one, or reads a file,
 * since the command then still writes no files.
 */
function readRedirection(line: string, start: number): { end: number; isHarmless: boolean } {
  const match =
    /^(?:&>>?|>>?|<{1,3}-?)\s*(?:&?\d|&-|[^\s|;&<>]*)/.exec(line.slice(start))?.[0] ?? line[start]!
  const isHarmless = /^(?:&>|>)>?\s*(?:&\d|&-|\/dev\/null|nul)$/i.test(match) || /^<\s*[^<\s]/.test(match)
  return { end: start + match.length - 1, isHarmless }
}

/** Returns the last part of the command's path, in lower case. */
export function commandName(words: readonly string[]): string {
  return (words[0]?.split(/[/\\]/).at(-1) ?? '').toLowerCase()
}
