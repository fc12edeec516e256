import { compileMessage } from '@lingui/message-utils/compileMessage'
import type { Plugin } from 'vite'
import { type EnglishCatalog, englishCatalog } from './englishCatalog.ts'
import { findTexts, IMPORTS_TEXTS } from './findTexts.ts'

/**
 * Replaces the English texts in the code with their ids and compiled messages, so that the page needs no
 * message parser.
 */
export function compileTexts(): Plugin {
  let catalog: EnglishCatalog | undefined
  return {
    name: 'quorvane-compile-texts',
    enforce: 'pre',
    transform: {
      filter: { id: { include: /\.tsx?$/, exclude: /node_modules/ }, code: IMPORTS_TEXTS },
      handler(code, path) {
        catalog ??= englishCatalog()
        // Line numbers stay the same, so the source maps of later steps remain valid.
        return { code: compileTextsIn(path, code, catalog), map: null }
      },
    },
  }
}

export function compileTextsIn(path: string, code: string, { keys, idOf }: EnglishCatalog): string {
  const texts = findTexts(path, code).texts.sort((a, b) => a.start - b.start)
  let compiled = ''
  let position = 0
  for (const { english, context, start, end } of texts) {
    if (Object.hasOwn(keys, english)) continue
    const message = JSON.stringify({ id: idOf(english, context), message: compileMessage(english) })
    compiled += code.slice(position, start) + message + code.slice(start, end).replace(/[^\n]/g, '')
    position = end
  }
  return compiled + code.slice(position)
}
