/*
 * Checks message texts, both those in the code and their translations, and describes the first
 * problem of each in words. Both checks rely on `readMessage`, which compiles a message and lists
 * its placeholders, elements and plural or select forms. A text in the code is compared with the
 * values passed to it, a translation with its English source and the plural rules of its language.
 */
import { compileMessageOrThrow } from '@lingui/message-utils/compileMessage'
import type { Catalog, EnglishCatalog } from './englishCatalog.ts'
import type { FoundText } from './findTexts.ts'

/** Returns what is wrong with a text in the code, if anything. */
export function problemOfText({ english, valueNames }: FoundText, { given, keys }: EnglishCatalog) {
  if (Object.hasOwn(given, english)) return `${english} is an id: write its English, "${given[english]}"`
  const isKey = Object.hasOwn(keys, english)
  if (!isKey && looksLikeKey(english, keys)) return `there is no message key ${english}`
  // A doubled apostrophe is a literal one and leaves the placeholder on, so the lookbehind lets
  // `''{name}''` pass.
  if (/(?<!')'\{\w+\}'/.test(english)) return `apostrophes around a placeholder turn it off: use “ ” or ''`
  try {
    const { names } = readMessage(isKey ? keys[english]! : english)
    // Without `valueNames`, this check is skipped.
    const lacking = names.filter((name) => valueNames && !valueNames.includes(name))
    return lacking.length > 0 ? `no value for ${lacking.join(', ')} in "${english}"` : undefined
  } catch {
    return `"${english}" is not a valid message`
  }
}

/**
 * Returns the problems in a language's translations. Empty translations are skipped, and shown in English.
 */
export function problemsOfTranslations(translations: Catalog, english: Catalog, language: string): string[] {
  const forms = pluralForms(language)
  return Object.entries(translations).flatMap(([id, text]) => {
    const source = english[id]
    // Also skips ids that have no English text.
    const problem = text && source !== undefined && problemOfTranslation(text, source, forms)
    return problem ? `${id} ${problem}: "${text}" for "${source}"` : []
  })
}

function problemOfTranslation(text: string, english: string, forms: PluralForms): string | undefined {
  if (/(?<!')'[{}#]/.test(text)) return 'has an apostrophe that turns a placeholder off: use ’'
  // Stays outside the `try`, so that a broken English message throws instead of being blamed on
  // the translation.
  const source = readMessage(english)
  let translation: MessageParts
  try {
    translation = readMessage(text)
  } catch {
    return 'is not a valid message'
  }
  // The names are sorted and unique, so a translation may reorder or repeat placeholders.
  if (translation.names.join() !== source.names.join())
    return `needs the placeholders and elements ${source.names.join(', ') || 'of English: none'}`
  for (const { name, type, cases } of translation.choices) {
    const original = source.choices.find((choice) => choice.name === name && choice.type === type)
    const isExact = (key: string) => /^\d+$/.test(key)
    // A select needs exactly the cases of the English. A plural needs the forms of its own
    // language, plus the exact numbers of the English: with the English cases 0, one and other, a
    // Polish text needs one, few, many, other and 0.
    const needed =
      type === 'select' ? original?.cases : [...forms.needed, ...(original?.cases.filter(isExact) ?? [])]
    const lacking = needed?.filter((key) => !cases.includes(key)) ?? []
    if (lacking.length > 0) return `lacks forms of {${name}}: ${lacking.join(', ')}`
    // Allows rare plural forms that aren't needed, and further exact numbers.
    const unknown = cases.filter(
      (key) => !needed?.includes(key) && !forms.known.includes(key) && !isExact(key),
    )
    if (unknown.length > 0) return `has forms of {${name}} that are never used: ${unknown.join(', ')}`
  }
  return undefined
}

interface PluralForms {
  needed: string[]
  known: string[]
}

/**
 * Returns the plural forms of a language. Some forms only apply to whole millions or fractions, so
 * translations may leave these out.
 */
function pluralForms(language: string): PluralForms {
  const rules = new Intl.PluralRules(language)
  // For Polish, these counts give many, one and few, but not other, which applies to fractions.
  // That is why other is added below.
  const usual = Array.from({ length: 1001 }, (_, count) => rules.select(count))
  return { needed: [...new Set([...usual, 'other'])], known: rules.resolvedOptions().pluralCategories }
}

function looksLikeKey(text: string, keys: Catalog): boolean {
  // For `thread.alreadyExists`, the area is `thread.`. The text only counts as a mistyped key if a
  // real key starts with that, so a file name such as `index.html` passes unless there is an
  // `index.` area.
  const area = /^([a-z]\w*\.)\w+(?:\.\w+)*$/.exec(text)?.[1]
  return area !== undefined && Object.keys(keys).some((key) => key.startsWith(area))
}

interface MessageParts {
  /** The names of the message's placeholders, such as `{count}`, and of its elements, such as `<link>`. */
  names: string[]
  choices: { name: string; type: string; cases: string[] }[]
}

/**
 * Returns the placeholders, elements and plural forms of a message. Throws if the message can't be parsed.
 */
function readMessage(message: string): MessageParts {
  // Elements are found by their closing tags. The placeholders join the same set below.
  const names = new Set([...message.matchAll(/<\/(\w+)>/g)].map(([, name = '']) => name))
  const choices: MessageParts['choices'] = []
  const collect = (tokens: unknown) => {
    if (!Array.isArray(tokens)) return
    for (const token of tokens) {
      // Tokens that aren't arrays are plain text.
      if (!Array.isArray(token)) continue
      const [name, type, forms] = token as [string, string?, unknown?]
      names.add(name)
      if (!type || typeof forms !== 'object' || !forms) continue
      if (['plural', 'selectordinal', 'select'].includes(type)) {
        // The offset of a plural is stored beside its forms, but isn't one.
        choices.push({ name, type, cases: Object.keys(forms).filter((key) => key !== 'offset') })
      }
      // Forms contain tokens of their own, so this also finds placeholders and choices nested
      // inside them.
      Object.values(forms).forEach(collect)
    }
  }
  collect(compileMessageOrThrow(message))
  return { names: [...names].sort(), choices }
}
