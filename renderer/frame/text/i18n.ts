import { i18n } from '@lingui/core'
import { englishCatalog, fetchCatalog } from './catalogs.ts'

export { i18n }

const loadedLocales = new Set(['en'])
let latestActivation = 0

i18n.load('en', englishCatalog)
i18n.activate('en')

/** Activates a locale, after loading its catalog if needed. The most recent call wins. */
export async function dynamicActivate(locale: string): Promise<void> {
  const activation = ++latestActivation
  if (!loadedLocales.has(locale)) {
    i18n.load(locale, await fetchCatalog(locale))
    loadedLocales.add(locale)
  }
  if (activation === latestActivation && i18n.locale !== locale) i18n.activate(locale)
}
