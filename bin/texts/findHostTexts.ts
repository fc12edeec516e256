import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { type ESTree, parseSync, Visitor } from 'vite'

const ROOT = fileURLToPath(new URL('../..', import.meta.url))

/**
 * Matches the host's files whose texts no client shows: tests, fakes, output for the terminal, texts for
 * agents.
 */
const NOT_FOR_CLIENTS = new RegExp(
  [
    String.raw`\.test\.|\.real\.|/testing/|/practice/|/real/`,
    '/(commandLine|hostProcess|openInBrowser|openStore|secretStore|startError)',
    '/(crossagents/|agentTools/|browser/agents/|deviceTools|agentDevices)',
    '/(writingProcedures|extractContext|fixPrompt|guideText|judgeCompletion|tidyMemories|learnFromThreads|parentNews)',
  ].join('|'),
)

const SENTENCE = /^[A-Z{"].*\s.*\S[.!]$/
const FEWEST_WORDS = 2

/**
 * Returns the host's texts for users, each with its file. Clients translate
 * them, as users may speak other languages.
 */
export function readHostTexts(): Map<string, string> {
  const files = readdirSync(join(ROOT, 'host'), { recursive: true, encoding: 'utf8' })
  const paths = files.map((file) => join('host', file)).filter((path) => path.endsWith('.ts'))
  return new Map(
    paths
      .filter((path) => !NOT_FOR_CLIENTS.test(path))
      .sort()
      .flatMap((path) =>
        findHostTexts(path, readFileSync(join(ROOT, path), 'utf8')).map((text) => [text, path]),
      ),
  )
}

/**
 * Returns the texts for users in a module of the host: all complete sentences, with placeholders for inserted
 * values.
 */
export function findHostTexts(path: string, code: string): string[] {
  const texts = new Set<string>()
  const collect = (text: string | undefined) => {
    const words = text?.replace(/\{\w+\}/g, '').match(/\p{L}{2,}/gu) ?? []
    // Skip texts with an apostrophe before a placeholder, which would disable the placeholder.
    if (text && SENTENCE.test(text) && !text.includes("'{") && words.length >= FEWEST_WORDS) texts.add(text)
  }
  new Visitor({
    Literal({ value }) {
      if (typeof value === 'string' && !/[{}]/.test(value)) collect(value)
    },
    TemplateLiteral: (node) => collect(templateText(node)),
  }).visit(parseSync(path, code).program)
  return [...texts]
}

function templateText({ quasis, expressions }: ESTree.TemplateLiteral): string | undefined {
  const names: string[] = []
  let text = ''
  for (const [index, { value }] of quasis.entries()) {
    if (/[{}]/.test(value.raw)) return undefined
    text += value.cooked
    const expression = expressions[index]
    if (!expression) continue
    const name = nameOf(expression)
    names.push(name && !names.includes(name) ? name : `value${index + 1}`)
    text += `{${names.at(-1)}}`
  }
  return text
}

function nameOf(expression: ESTree.Expression): string | undefined {
  if (expression.type === 'Identifier') return expression.name
  if (expression.type === 'MemberExpression' && expression.property.type === 'Identifier')
    return expression.property.name
  return undefined
}

/**
 * Matches the value of a placeholder at the start of a text. The value must not span sentences. Otherwise,
 * the pattern would match every text with the same end, such as an agent's own report.
 */
const FIRST_VALUE = String.raw`((?:(?![.!?]\s)[^\n])+)`

/**
 * Returns a pattern that recognizes this text in the host's answers and captures the values of its
 * placeholders. Also returns the names of these placeholders.
 */
export function hostTextPattern(text: string): { pattern: RegExp; names: string[] } {
  const [first = '', ...rest] = text.split(/\{(\w+)\}/)
  let source = escapeForPattern(first)
  const names: string[] = []
  for (let index = 0; index < rest.length; index += 2) {
    names.push(rest[index]!)
    source += (source ? '(.+)' : FIRST_VALUE) + escapeForPattern(rest[index + 1]!)
  }
  return { pattern: new RegExp(`^${source}$`, 's'), names }
}

const escapeForPattern = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/]/g, String.raw`\$&`)
