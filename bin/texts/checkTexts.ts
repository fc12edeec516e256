import { compileMessageOrThrow } from '@lingui/message-utils/compileMessage'
import type { Catalog, EnglishCatalog } from './englishCatalog.ts'
import type { FoundText } from './findTexts.ts'

/** What is wrong with a text as the code has it, if anything. */
export function problemOfText({ english, valueNames }: FoundText, { given, keys }: EnglishCatalog) {
  if (Object.hasOwn(given, english)) return `${english} is an id: write its English, "${given[english]}"`
  const isKey = Object.hasOwn(keys, english)
  if (!isKey && looksLikeKey(english, keys)) return `there is no message key ${english}`
  if (/(?<!')'\{\w+\}'/.test(english)) return `apostrophes around a placeholder turn it off: use “ ” or ''`
  try {
    const lacking = placeholdersOf(isKey ? keys[english]! : english).filter(
      (name) => valueNames && !valueNames.includes(name),
    )
    return lacking.length > 0 ? `no value for ${lacking.join(', ')} in "${english}"` : undefined
  } catch {
    return `"${english}" is not a valid message`
  }
}

/** An empty text is one that waits for its translator: English is shown in its place. */
export function problemsOfTranslation(translated: Catalog, english: Catalog): string[] {
  return Object.entries(translated).flatMap(([id, text]) => {
    const source = english[id]
    if (!text || source === undefined) return []
    try {
      const isSame = placeholdersOf(text).join() === placeholdersOf(source).join()
      return isSame ? [] : `${id} has other placeholders than English`
    } catch {
      return `${id} is not a valid message`
    }
  })
}

function looksLikeKey(text: string, keys: Catalog): boolean {
  const area = /^([a-z]\w*\.)\w+(?:\.\w+)*$/.exec(text)?.[1]
  return area !== undefined && Object.keys(keys).some((key) => key.startsWith(area))
}

/** The names of a message's placeholders and tags. Throws when it can't be parsed. */
function placeholdersOf(message: string): string[] {
  const names = new Set([...message.matchAll(/<\/(\w+)>/g)].map(([, name = '']) => name))
  const collect = (tokens: unknown) => {
    if (!Array.isArray(tokens)) return
    for (const token of tokens) {
      if (!Array.isArray(token)) continue
      const [name, , forms] = token as [string, string?, unknown?]
      names.add(name)
      if (typeof forms === 'object' && forms) Object.values(forms).forEach(collect)
    }
  }
  collect(compileMessageOrThrow(message))
  return [...names].sort()
}
