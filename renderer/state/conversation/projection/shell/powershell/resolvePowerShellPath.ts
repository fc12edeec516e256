import { powerShellWords } from './splitPowerShellTopLevel.ts'

/** Maps the lower-case names of variables to the paths that they contain. */
export type PathVariables = ReadonlyMap<string, string>

/**
 * Returns the path that an expression stands for. Undefined if the path can't be determined from the script.
 */
export function resolvePowerShellPath(expression: string, variables: PathVariables): string | undefined {
  let text = expression.trim().replace(/;+$/, '').trim()
  while (/^\(.*\)$/s.test(text)) text = text.slice(1, -1).trim()
  text = withoutHere(text)
  if (text === '') return undefined
  if (/^['"]/.test(text)) {
    const content = unquotePowerShellString(text)
    return content === undefined ? undefined : withoutHere(content)
  }
  if (/^join-path\s/i.test(text)) return joinPaths(powerShellWords(text).slice(1), variables)
  if (/^\$env:./i.test(text)) return text
  if (/^(?:get-location|\$pwd|\.)$/i.test(text)) return '.'
  const variable = /^\$(\w+)$/.exec(text)?.[1]
  if (variable) return variables.get(variable.toLowerCase())
  return /[(\s]/.test(text) ? undefined : text
}

/** Returns the content of a quoted string. Undefined if anything but white space follows it. */
export function unquotePowerShellString(text: string): string | undefined {
  const quote = text[0]
  if (quote !== '"' && quote !== "'") return undefined
  let content = ''
  for (let index = 1; index < text.length; index++) {
    const char = text[index]!
    const next = text[index + 1]
    if (quote === '"' && char === '`') {
      content += next ?? ''
      index++
    } else if (char !== quote) {
      content += char
    } else if (quote === "'" && next === "'") {
      content += char
      index++
    } else {
      return text.slice(index + 1).trim() === '' ? content : undefined
    }
  }
  return content
}

function joinPaths(parts: readonly string[], variables: PathVariables): string | undefined {
  const paths = parts.map((part) =>
    part.startsWith('-') ? undefined : resolvePowerShellPath(part, variables),
  )
  return paths.length > 0 && paths.every((path) => path !== undefined)
    ? withoutHere(paths.join('/'))
    : undefined
}

const withoutHere = (path: string) => path.replace(/^\.[/\\]/, '')
