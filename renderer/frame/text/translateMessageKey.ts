/*
 * Translates a message by its key through the shared `i18n` object, and returns an unknown key
 * unchanged.
 */
import { i18n } from './i18n.ts'
import { MESSAGE_CATALOG_IDS, type MessageKey } from './messageCatalogIds.ts'

export const isKnownMessageKey = (key: string): key is MessageKey => Object.hasOwn(MESSAGE_CATALOG_IDS, key)

export function translateMessageKey(key: string, params?: Record<string, unknown>): string {
  return isKnownMessageKey(key) ? i18n._(MESSAGE_CATALOG_IDS[key].id, params) : key
}
