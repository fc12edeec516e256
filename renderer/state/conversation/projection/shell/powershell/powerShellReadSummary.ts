import { pathBaseName } from '../../../../../runtime/values/fileTypes.ts'
import { isValidPath, powerShellContentRead, type ContentRead } from './powerShellContentRead.ts'
import { resolvePowerShellPath, type PathVariables } from './resolvePowerShellPath.ts'
import { splitPowerShellTopLevel } from './splitPowerShellTopLevel.ts'

export type PowerShellRead = { path: string; lines?: string; aggregateLabel?: string }

type Statement =
  | (ContentRead & { kind: 'read'; variable?: string })
  | { kind: 'assignment'; variable: string; path: string }
  | { kind: 'expression' }

/** Returns the files that a script prints. Undefined for a script that does anything else. */
export function powerShellReadSummary(script: string): PowerShellRead | undefined {
  const statements = splitPowerShellTopLevel(script, (char) => char === ';' || char === '\n', true)
    .map((statement) => statement.trim())
    .filter(Boolean)
  const variables = new Map<string, string>()
  const paths: string[] = []
  let lines: string | undefined
  let contentVariable: string | undefined
  for (const text of statements) {
    const statement = classifyPowerShellStatement(text, variables)
    if (!statement) return undefined
    if (statement.kind === 'assignment') variables.set(statement.variable.toLowerCase(), statement.path)
    if (statement.kind !== 'read') continue
    paths.push(...statement.paths)
    lines ??= statement.lines
    contentVariable = statement.variable ?? contentVariable
  }
  const [path] = paths
  if (!path) return undefined
  if (paths.length > 1) return { path: '', aggregateLabel: paths.map(pathBaseName).join(', ') }
  lines ??= indexedLines(script, contentVariable)
  return { path, ...(lines && { lines }) }
}

/** Returns undefined for a statement that may do more than print a file. */
export function classifyPowerShellStatement(text: string, variables: PathVariables): Statement | undefined {
  const [, variable, value] = /^\$(\w+)\s*=(?!=)\s*(.+)$/s.exec(text) ?? []
  const expression = unwrapIndexed(value ?? text)
  const read = powerShellContentRead(expression, variables)
  if (read) return { kind: 'read', ...read, ...(variable && { variable }) }
  if (read === null) return undefined
  if (!variable || value === undefined) return isBareExpression(text) ? { kind: 'expression' } : undefined
  const path = resolvePowerShellPath(value, variables)
  return path !== undefined && isValidPath(path) && !isOtherValue(value)
    ? { kind: 'assignment', variable, path }
    : undefined
}

const indexes = String.raw`\[\s*(\d+)\s*\.\.\s*(\d+)\s*\]`

/** Returns the command inside `(Get-Content file)[9..19]`. */
function unwrapIndexed(expression: string): string {
  return new RegExp(`^\\((.*)\\)\\s*(?:${indexes})?$`, 's').exec(expression)?.[1]?.trim() ?? expression
}

/** Returns the lines that an index such as `[0..9]` selects, counted from one, as in "1-10". */
function indexedLines(script: string, contentVariable: string | undefined): string | undefined {
  const picked = contentVariable ? `(?:\\)|\\$${contentVariable})` : '\\)'
  const match = new RegExp(`${picked}\\s*${indexes}`, 'i').exec(script)
  return match ? `${Number(match[1]) + 1}-${Number(match[2]) + 1}` : undefined
}

/**
 * Whether the statement is only a variable, or some lines of one, as in `$text[0..9]`. PowerShell prints its
 * value.
 */
function isBareExpression(text: string): boolean {
  return new RegExp(`^\\$\\w+\\s*(?:${indexes})?$`).test(text)
}

/** Whether the value is a number, a boolean or a list, and therefore no path. */
function isOtherValue(value: string): boolean {
  return /^(?:[\d.]+|\$(?:true|false|null)|@.*)$/is.test(value.trim())
}
