import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const LOCALES = fileURLToPath(new URL('../../locales', import.meta.url))

export type Catalog = Record<string, string>

export const readCatalog = (path: string) => JSON.parse(readFileSync(join(LOCALES, path), 'utf8')) as Catalog

export interface EnglishCatalog {
  /** English texts with a fixed id, which stays the same when the text is reworded. Keyed by that id. */
  given: Catalog
  /** English texts keyed by message keys, such as `thread.alreadyExists` (see `messageCatalogIds.ts`). */
  keys: Catalog
  /** Returns the id under which the page looks up a text. */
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
 * Derives a text's id from its English, like the localisation library, but with characters that are safe in
 * URLs and file names. Translations are stored under this id. When the English changes, so does the id, and
 * the text has no translation rather than a wrong one.
 */
export const deriveId = (english: string, context = '') =>
  createHash('sha256').update(`${english}\u001F${context}`).digest('base64url').slice(0, 6)
