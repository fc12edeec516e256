import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { parseJson } from '../../contracts/helpers/parseJson.ts'

/*
 * When the user picks an element in the embedded browser, its CSS selector is put into a fenced code block in
 * the message.
 */

export const SELECTOR_FENCE_LANGUAGE = 'xv-selector'

export interface SelectorPayload extends Record<string, unknown> {
  selector: string
  /** The page the element was picked from. */
  url?: string
  /** The name of the attached picture of the element. */
  name?: string
}

const SELECTOR_BLOCK = new RegExp(`\`\`\`${SELECTOR_FENCE_LANGUAGE}\\s*\\n([\\s\\S]*?)\\n\`\`\``, 'g')
const SET_APART = new RegExp(`(?:\\n\\n)?${SELECTOR_BLOCK.source}\\n?`, 'g')

export function parseSelectorPayload(text: string): SelectorPayload | null {
  const payload = parseJson(text)
  const hasSelector = isRecord(payload) && typeof payload.selector === 'string' && payload.selector !== ''
  return hasSelector ? (payload as SelectorPayload) : null
}

/** Returns the picked elements of a message, in order. Blocks that can't be read are skipped. */
export function extractSelectorPayloads(message: string): SelectorPayload[] {
  return [...message.matchAll(SELECTOR_BLOCK)].flatMap(
    ([, payload = '']) => parseSelectorPayload(payload) ?? [],
  )
}

/**
 * Removes the blocks that describe elements picked from a web page, and the line breaks around them, which
 * would otherwise leave empty lines.
 */
export const stripSelectorBlocks = (message: string): string => message.replace(SET_APART, '')

/** Describes a picked element in a prompt for a terminal. */
export function selectedElementCaption(selector: string, sourceUrl: string): string {
  return `Selected element \`${selector}\` from ${sourceUrl}`
}

export function selectedElementBlock(selector: string, url: string, name: string): string {
  return `\n\n\`\`\`${SELECTOR_FENCE_LANGUAGE}\n${JSON.stringify({ selector, url, name })}\n\`\`\`\n`
}
