import { cloneElement, createElement, Fragment, isValidElement, type ReactNode } from 'react'
import { type Text, t } from './t.ts'

const TAG = /<(\w+)>([\s\S]*?)<\/\1>|<(\w+)\/>/g
/**
 * Stands for `<` in inserted values while the tags are parsed. Otherwise, a branch named `<b>x</b>` would be
 * taken for markup.
 */
const BRACKET = '\uFDD0'

/**
 * Returns a text that contains elements. A tag wraps its words in the element of that name, and a placeholder
 * may be an element, too: `rich('Run <code>git init</code> in {folder}', { code: <code />, folder:
 * <b>{name}</b> })`.
 */
export function rich<English extends string>(
  text: Text<English>,
  values: Record<string, ReactNode>,
): ReactNode {
  const marks = Object.entries(values).map(([name, value]) => {
    if (typeof value === 'string') return [name, value.replaceAll('<', BRACKET)]
    return [name, typeof value === 'object' && value !== null ? `<${name}/>` : value]
  })
  return createElement(Fragment, null, ...readTags(t<English>(text, Object.fromEntries(marks)), values))
}

function readTags(text: string, values: Record<string, ReactNode>): ReactNode[] {
  const nodes: ReactNode[] = []
  let position = 0
  for (const { 0: whole, 1: tag, 2: inner = '', 3: placeholder = '', index } of text.matchAll(TAG)) {
    const value = values[tag ?? placeholder]
    if (typeof value !== 'object') continue
    nodes.push(text.slice(position, index))
    nodes.push(
      tag && isValidElement(value) ? cloneElement(value, undefined, ...readTags(inner, values)) : value,
    )
    position = index + whole.length
  }
  nodes.push(text.slice(position))
  return nodes.map((node) => (typeof node === 'string' ? node.replaceAll(BRACKET, '<') : node))
}
