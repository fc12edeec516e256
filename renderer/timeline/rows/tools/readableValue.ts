import { parseJson } from '../../../contracts/helpers/parseJson.ts'
import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { pathExtension } from '../../../runtime/values/fileTypes.ts'

const MAX_DEPTH = 12

/** Formats a tool's input or result for people: one named value per line, and texts with line breaks. */
export function readableValue(value: unknown, depth = 0): string {
  if (value === undefined || value === null) return ''
  if (typeof value === 'string') return depth === 0 ? readableText(value) : value
  if (typeof value !== 'object') return JSON.stringify(value)
  if (depth >= MAX_DEPTH) return '…'
  const lines = Array.isArray(value)
    ? value.map((element) => `- ${indent(readableValue(element, depth + 1)).trimStart()}`)
    : Object.entries(value).map(([name, member]) => namedValue(name, member, depth))
  return lines.join('\n')
}

/** Returns the text of a result that is a list of text blocks, as tool servers send it. */
export function toolResultText(result: unknown): string | undefined {
  if (typeof result === 'string') return result
  const blocks = isRecord(result) ? result.content : result
  if (typeof blocks === 'string') return blocks
  if (!Array.isArray(blocks) || blocks.length === 0) return undefined
  const texts = blocks.map((block: unknown) =>
    isRecord(block) && block.type === 'text' ? block.text : undefined,
  )
  return texts.every((text) => typeof text === 'string') ? texts.join('\n\n') : undefined
}

/** Returns the highlighter's name for a file's language. Unknown languages are shown as plain text. */
export function languageOfPath(path: string | undefined): string {
  const extension = pathExtension(path ?? '')
  return LANGUAGES.get(extension) ?? (extension || 'plain')
}

const LANGUAGES = new Map(
  Object.entries({
    javascript: 'js mjs cjs',
    typescript: 'ts mts cts',
    python: 'py',
    bash: 'sh zsh',
    yaml: 'yml',
    html: 'htm',
    rust: 'rs',
    markdown: 'md mdx',
    diff: 'patch',
  }).flatMap(([language, extensions]) =>
    extensions.split(' ').map((extension) => [extension, language] as const),
  ),
)

function readableText(text: string): string {
  const parsed = /^\s*[[{]/.test(text) ? parseJson(quoteLongNumbers(text)) : undefined
  return (parsed !== undefined && readableValue(parsed, 1)) || text
}

/** Puts long numbers in quotes. Parsing would round them, and ids are often that long. */
const quoteLongNumbers = (json: string) =>
  json.replace(/"[^"\\]*(?:\\.[^"\\]*)*"|-?\d+(?:\.\d+)?(?:[eE][+-]?\d+)?/g, (token) =>
    token.startsWith('"') || token.length < 16 ? token : `"${token}"`,
  )

function namedValue(name: string, value: unknown, depth: number): string {
  const text = readableValue(value, depth + 1)
  const isBlock = text !== '' && (typeof value === 'object' || text.includes('\n'))
  return isBlock ? `${name}:\n${indent(text)}` : `${name}: ${text}`.trimEnd()
}

const indent = (text: string) => text.replace(/^/gm, '  ')
