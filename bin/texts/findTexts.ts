/*
 * Parses a module and collects the literals that it passes to the text functions, along with the
 * calls that break the rules for them. The imports are read first, so that a renamed function is
 * still recognised. A visitor then walks the syntax tree, tracks how deeply it is nested in
 * functions and classes, and hands the first argument of each matching call to a recursive reader.
 * Results are gathered in arrays that belong to one call, so nothing carries over between modules.
 */
import { type ESTree, parseSync, Visitor } from 'vite'

/** Matches the import of a text function. Files without one contain no texts, and needn't be parsed. */
export const IMPORTS_TEXTS = /\/(?:t|rich)\.ts['"]/

export interface FoundText {
  english: string
  context?: string
  /** The position of the literal in the source. */
  start: number
  end: number
  /** The names of the values that the call passes, if the code shows them. */
  valueNames?: string[]
}

export interface Misuse {
  start: number
  problem: string
}

type Argument = ESTree.CallExpression['arguments'][number]

/** Returns the texts that a module gives to `t`, `msg` and `rich`, and the calls that can't be translated. */
export function findTexts(path: string, code: string): { texts: FoundText[]; misuses: Misuse[] } {
  const { program } = parseSync(path, code)
  const functions = importedTextFunctions(program)
  const texts: FoundText[] = []
  const misuses: Misuse[] = []

  // Follows an expression down to its literals, so `a ? 'Open' : 'Stop'` adds two texts with the
  // same details. For `t(msg('Open'))` the outer call adds nothing, because the visitor reaches
  // the inner call by itself.
  function read(node: Argument, details: Pick<FoundText, 'context' | 'valueNames'>) {
    const english = literalText(node)
    if (english !== undefined) {
      texts.push({ english, start: node.start, end: node.end, ...details })
    } else if (node.type === 'ConditionalExpression') {
      read(node.consequent, details)
      read(node.alternate, details)
    } else if (node.type === 'LogicalExpression') {
      read(node.right, details)
    } else if (node.type === 'ParenthesizedExpression') {
      read(node.expression, details)
    } else if (node.type === 'TemplateLiteral' || node.type === 'BinaryExpression') {
      misuses.push({ start: node.start, problem: 'a text is joined from pieces: use {placeholders}' })
    }
  }

  // At zero, a call runs while the module is being loaded.
  let depth = 0
  const enter = () => (depth += 1)
  const leave = () => (depth -= 1)
  new Visitor({
    FunctionDeclaration: enter,
    'FunctionDeclaration:exit': leave,
    FunctionExpression: enter,
    'FunctionExpression:exit': leave,
    ArrowFunctionExpression: enter,
    'ArrowFunctionExpression:exit': leave,
    ClassBody: enter,
    'ClassBody:exit': leave,
    CallExpression({ callee, start, arguments: [text, second] }) {
      const name = callee.type === 'Identifier' ? functions.get(callee.name) : undefined
      if (!name || !text) return
      if (name === 'msg') {
        const context = second && literalText(second)
        if (second && !context) misuses.push({ start, problem: 'a context must be a literal' })
        return read(text, { context })
      }
      // Calls of msg() have returned above, so they are accepted at the top level.
      if (depth === 0)
        misuses.push({ start, problem: `${name}() runs before the language is known: use msg()` })
      // An empty list means that no values are passed; undefined means that the code doesn't show
      // their names.
      read(text, { valueNames: second ? propertyNames(second) : [] })
    },
  }).visit(program)
  return { texts, misuses }
}

/** Maps the module's local names of imported text functions to their exported names. */
function importedTextFunctions(program: ESTree.Program): Map<string, string> {
  const functions = new Map<string, string>()
  for (const node of program.body) {
    // The pattern expects a closing quote, which the parsed value lacks, so one is appended.
    if (node.type !== 'ImportDeclaration' || !IMPORTS_TEXTS.test(`${node.source.value}'`)) continue
    for (const each of node.specifiers) {
      if (each.type !== 'ImportSpecifier' || each.imported.type !== 'Identifier') continue
      if (['t', 'msg', 'rich'].includes(each.imported.name))
        functions.set(each.local.name, each.imported.name)
    }
  }
  return functions
}

function literalText(node: Argument): string | undefined {
  if (node.type === 'Literal' && typeof node.value === 'string') return node.value
  if (node.type !== 'TemplateLiteral' || node.expressions.length > 0) return undefined
  // A template without expressions has exactly one part, and its cooked value has the escapes
  // resolved.
  return node.quasis[0]?.value.cooked ?? undefined
}

function propertyNames(node: Argument): string[] | undefined {
  if (node.type !== 'ObjectExpression') return undefined
  const names: string[] = []
  for (const property of node.properties) {
    // A spread or computed key makes the whole list unknown, since a partial one would make passed
    // values look missing.
    if (property.type !== 'Property' || property.computed) return undefined
    if (property.key.type === 'Identifier') names.push(property.key.name)
    else if (property.key.type === 'Literal') names.push(String(property.key.value))
  }
  return names
}
