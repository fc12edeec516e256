import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const LOCALES = fileURLToPath(new URL('../../locales', import.meta.url))

export type Catalog = Record<string, string>

export const readCatalog = (path: string) => JSON.parse(readFileSync(join(LOCALES, path), 'utf8')) as Catalog

export interface EnglishCatalog {
  /** The English of the ids that are fixed, whatever their wording. */
  given: Catalog
  /** The English of the message keys. */
  keys: Catalog
  /** The id under which the page looks a text up. */
  idOf: (english: string, context?: string) => string
}

export function englishCatalog(
  given = readCatalog('en/given.json'),
  keys = readCatalog('en/keys.json'),
): EnglishCatalog {
  const givenIds = new Map<string, string>()
  for (const [id, english] of Object.entries(given)) {
    if (!givenIds.has(english) || id === deriveId(english)) givenIds.set(english, id)
  }
  const idOf = (english: string, context?: string) =>
    (context ? undefined : givenIds.get(english)) ?? deriveId(english, context)
  return { given, keys, idOf }
}

/**
 * As the localisation library derives ids, in the alphabet that is safe in addresses and file names. Translations
 * are kept under these ids only: with another English, a text has no translation, rather than a wrong one.
 */
export const deriveId = (english: string, context = '') =>
  createHash('sha256').update(`${english}\u001F${context}`).digest('base64url').slice(0, 6)
