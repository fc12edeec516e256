import { SELECTOR_FENCE_LANGUAGE } from '../../../frame/util/selectorBlocks.ts'

const OPENING = /^(`{3,}|~{3,})([a-z\d+#_-]*)[ \t]*(?:\n|$)/i
/** Fenced blocks with these languages don't contain code. */
const OTHER_LANGUAGES = new Set(['math', SELECTOR_FENCE_LANGUAGE])

/**
 * Returns the code of a block that contains nothing else, even if its closing fence hasn't arrived yet.
 * Undefined if the parser has to read the block.
 */
export function readCodeBlock(block: string): { text: string; lang: string } | undefined {
  const [opening, fence = '', name = ''] = OPENING.exec(block) ?? []
  const lang = name.toLowerCase()
  if (opening === undefined || OTHER_LANGUAGES.has(lang) || /[\r\0]/.test(block)) return undefined
  const body = block.slice(opening.length)
  const closing = new RegExp(`(?:^|\\n) {0,3}${fence}${fence[0]}*[ \\t]*(?:\\n|$)`).exec(body)
  if (!closing) return { text: body.replace(/\n$/, ''), lang }
  const isAll = body.slice(closing.index + closing[0].length).trim() === ''
  return isAll ? { text: body.slice(0, closing.index), lang } : undefined
}
