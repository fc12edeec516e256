/*
 * Decides how the text of a tool result is to be shown: not at all, as a list of records, as
 * formatted JSON or as plain text. Errors are ruled out first, then the parsed value is searched
 * for a list, and JSON without one is indented.
 */
import { parseJson } from '../../../contracts/helpers/parseJson.ts'
import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { firstText } from '../../../state/conversation/items/payload.ts'

export type ResultList = { items: Record<string, unknown>[]; labelKey?: string; detailKeys: string[] }
export type ToolResult =
  | { kind: 'none' }
  | { kind: 'list'; list: ResultList }
  | { kind: 'json' | 'text'; text: string }

const MAX_DEPTH = 3
/**
 * The order is the priority: the first key that has text in some record labels the whole list.
 */
const LABEL_KEYS = ['title', 'name', 'label', 'file', 'path', 'key', 'id']
const DETAIL_KEYS = ['summary', 'description', 'detail', 'message', 'text', 'result']

/** Detects JSON, and a list of records inside it, because results often contain one. */
export function classifyToolResultText(resultText: string): ToolResult {
  const text = resultText.trim()
  if (!text || errorMessageOfResult(text)) return { kind: 'none' }
  const value = parseJson(text)
  // A lone JSON string is returned as written, with its quotes.
  if (value === undefined || typeof value === 'string') return { kind: 'text', text }
  const list = findResultList(value)
  return list ? { kind: 'list', list } : { kind: 'json', text: JSON.stringify(value, null, 2) }
}

export function errorMessageOfResult(text: string): string | undefined {
  const value = parseJson(text)
  if (!isRecord(value)) return /<tool_use_error>([^]*)<\/tool_use_error>/.exec(text)?.[1]?.trim()
  return isRecord(value.error) ? firstText(value.error, 'message') : firstText(value, 'error')
}

function findResultList(value: unknown, depth = 0): ResultList | undefined {
  if (depth > MAX_DEPTH) return undefined
  if (Array.isArray(value)) return describeList(value)
  if (!isRecord(value)) return undefined
  const members = Object.values(value)
  // Arrays come before nested records, so a list at this level wins over a deeper one. Records are
  // entered down to depth 3, which still finds the list in {a: {b: {c: {rows: [...]}}}}.
  for (const member of [...members.filter(Array.isArray), ...members.filter(isRecord)]) {
    const list = Array.isArray(member) ? describeList(member) : findResultList(member, depth + 1)
    if (list) return list
  }
  return undefined
}

function describeList(items: unknown[]): ResultList | undefined {
  // One element that isn't a record disqualifies the array, and so does being empty.
  if (items.length === 0 || !items.every(isRecord)) return undefined
  const isText = (key: string) => items.some((item) => typeof item[key] === 'string')
  return { items, labelKey: LABEL_KEYS.find(isText), detailKeys: DETAIL_KEYS.filter(isText) }
}
