import { createContext, useContext } from 'react'
import { i18n } from './i18n.ts'
import { MESSAGE_CATALOG_IDS, type MessageKey } from './messageCatalogIds.ts'

/** Looks up a text by its catalog id or message key, and fills its placeholders. */
export type Translate = (id: string, values?: Record<string, unknown>) => string

export const t: Translate = (id, values) => {
  const catalogId = id.includes('.') ? (MESSAGE_CATALOG_IDS[id as MessageKey]?.id ?? id) : id
  return i18n._(catalogId, values)
}

/** Filled by `TextProvider` with a new function for each language, so that memoised texts follow it too. */
export const TextContext = createContext<Translate>(t)

/** `t` for components: they render again when the language changes. */
export const useText = (): Translate => useContext(TextContext)
