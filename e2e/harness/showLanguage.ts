import type { Page } from 'playwright-core'
import { type Catalog, englishCatalog, readCatalog } from '../../bin/texts/englishCatalog.ts'
import { compileTranslations, readTranslations } from '../../bin/texts/translations.ts'

/** Places where texts lack room already in English. */
export const crowdedPlaces = async (page: Page): Promise<ReadonlySet<string>> =>
  new Set((await page.evaluate(textsWithoutRoom)).map(({ place }) => place))

/**
 * Shows the window in another language where it stands: stops find their way by the English. Answers with what is
 * wrong there: texts left in English, and texts that are cut or run over, but had room in English.
 */
export async function showLanguage(page: Page, language: string, crowdedBefore: ReadonlySet<string>) {
  const translations = readTranslations(language)
  await page.evaluate(activate, { language, messages: compileTranslations(translations, englishCatalog()) })
  const crowded = (await page.evaluate(textsWithoutRoom)).filter(({ place }) => !crowdedBefore.has(place))
  const english = untranslatedTexts(translations)
  const shown = new Set(await page.evaluate(visibleTexts))
  return [
    ...[...shown].filter((text) => english.has(text)).map((text) => `${language}, in English: ${text}`),
    ...crowded.map(({ text, place }) => `${language}, no room for “${text}” in ${place}`),
  ]
}

/** Those with placeholders look different on the page. */
function untranslatedTexts(translations: Catalog): Set<string> {
  const sources = readCatalog('source.json') as unknown as Record<string, { english: string }>
  // What is English for one thing may be this language's word for another.
  const own = new Set(Object.values(translations))
  return new Set(Object.values(sources).flatMap(({ english }) => (own.has(english) ? [] : english)))
}

type I18n = {
  locale: string
  messages: Record<string, unknown>
  loadAndActivate: (catalog: { locale: string; messages: Record<string, unknown> }) => void
}

/** The page's own modules hold the one instance that all texts come from. */
async function activate({ language, messages }: { language: string; messages: Record<string, unknown> }) {
  // Some packages export a proxy that has every function one asks for.
  const isI18n = (value: unknown): value is I18n => {
    const { loadAndActivate, locale } = (value ?? {}) as Partial<I18n>
    return typeof loadAndActivate === 'function' && typeof locale === 'string'
  }
  const scripts = [...document.querySelectorAll<HTMLLinkElement>('link[rel=modulepreload]')].map(
    ({ href }) => href,
  )
  const entries = [...document.querySelectorAll<HTMLScriptElement>('script[type=module]')].map(
    ({ src }) => src,
  )
  for (const url of [...entries, ...scripts].filter(Boolean)) {
    const module = (await import(url)) as Record<string, unknown>
    const i18n = Object.values(module).find(isI18n)
    if (!i18n) continue
    i18n.loadAndActivate({ locale: language, messages: { ...i18n.messages, ...messages } })
    await new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))
    return
  }
  throw new Error('No module of the page shares its texts.')
}

function visibleTexts(): string[] {
  const texts: string[] = []
  for (const element of document.body.querySelectorAll<HTMLElement>('*')) {
    if (!element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) continue
    for (const name of ['aria-label', 'placeholder', 'title']) texts.push(element.getAttribute(name) ?? '')
    for (const node of element.childNodes) {
      if (node.nodeType === Node.TEXT_NODE) texts.push(node.textContent?.trim() ?? '')
    }
  }
  return texts.filter(Boolean)
}

function textsWithoutRoom(): { text: string; place: string }[] {
  const found: { text: string; place: string }[] = []
  for (const element of document.body.querySelectorAll<HTMLElement>('*')) {
    const hasText = [...element.childNodes].some(
      (node) => node.nodeType === Node.TEXT_NODE && node.textContent?.trim(),
    )
    if (!hasText || !element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) continue
    const style = getComputedStyle(element)
    // What is only for screen readers is a pixel wide, and what scrolls or ends in an ellipsis says that there is more.
    const isTold = style.textOverflow === 'ellipsis' || /auto|scroll/.test(style.overflowX)
    if (isTold || style.display === 'inline' || element.clientWidth < 2) continue
    if (element.scrollWidth <= element.clientWidth + 1) continue
    const parts: string[] = []
    for (let up: HTMLElement | null = element; up && parts.length < 4; up = up.parentElement) {
      parts.unshift(`${up.tagName.toLowerCase()}:${[...(up.parentElement?.children ?? [])].indexOf(up)}`)
    }
    found.push({ text: element.innerText.slice(0, 80), place: parts.join(' ') })
  }
  return found
}
