/*
 * Turns one value of an item into text for display, following a description of where the value is
 * and how to format it. The value is looked up by path, checked against the accepted type and then
 * formatted as terminal output, a list of texts or JSON. Undefined means that there is nothing
 * suitable to show.
 */
import type { ProjectionSource } from '../../../../contracts/records/threads/toolPresentation.ts'
import { valueAtPath } from '../../../../contracts/helpers/valueAtPath.ts'
import type { RuntimeItem } from '../../items/types.ts'
import { cleanTerminalText } from '../cleanTerminalText.ts'

export type PresentedText = { text: string; language: 'plain' | 'json' }

/** Extracts a text from an item, in the way that the host has described for the item's type. */
export function evaluatePresentationSource(
  source: ProjectionSource,
  item: Pick<RuntimeItem, 'payload' | 'streams'>,
): PresentedText | undefined {
  const value = valueAtPath(item[source.root], source.path)
  // Only null and undefined count as missing, so 0, false and an empty text go on. Later checks
  // for "object" therefore needn't exclude null.
  if (value == null || !isAccepted(value, source.accept)) return undefined
  switch (source.format) {
    case 'terminal':
      return typeof value === 'string' ? { text: cleanTerminalText(value), language: 'plain' } : undefined
    case 'text-list':
      return textList(value, source.eachPath ?? [])
    case 'json':
      return jsonText(value)
    case 'value':
      // Objects and arrays are indented, texts are examined for JSON, and a number such as 5
      // becomes a plain "5".
      if (typeof value === 'object') return jsonText(value)
      return typeof value === 'string' ? readText(value) : { text: JSON.stringify(value), language: 'plain' }
  }
}

function isAccepted(value: unknown, accept: ProjectionSource['accept']): boolean {
  switch (accept) {
    case undefined:
      return true
    case 'string':
      return typeof value === 'string'
    case 'non-string':
      return typeof value !== 'string'
    case 'scalar':
      return typeof value !== 'object'
    case 'object':
      return typeof value === 'object'
  }
}

function textList(value: unknown, eachPath: readonly (string | number)[]): PresentedText | undefined {
  if (!Array.isArray(value)) return undefined
  // Elements without a text at the path are skipped, so they leave no gap between the joined
  // texts.
  const texts = value
    .map((element) => valueAtPath(element, eachPath))
    .filter((text) => typeof text === 'string' && text !== '')
    .map((text) => readText(text as string))
  if (texts.length === 0) return undefined
  // One plain text makes the whole result plain, because the joined text is labelled with a single
  // language.
  return {
    text: texts.map(({ text }) => text).join('\n\n'),
    language: texts.every(({ language }) => language === 'json') ? 'json' : 'plain',
  }
}

function jsonText(value: unknown): PresentedText {
  return { text: JSON.stringify(value, null, 2), language: 'json' }
}

/** Formats JSON, which agents often send on one line. */
function readText(text: string): PresentedText {
  // Only text that begins like an object or array is parsed. A text such as "5" or "true" stays as
  // it is.
  if (/^\s*[[{]/.test(text)) {
    try {
      return jsonText(JSON.parse(text))
    } catch {
      // The text begins like JSON but isn't, so treat it as plain text.
    }
  }
  return { text: text.replace(/\r\n/g, '\n').trimEnd(), language: 'plain' }
}
