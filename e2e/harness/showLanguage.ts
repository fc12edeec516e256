import type { Page } from 'playwright-core'
import { type Catalog, englishCatalog, readCatalog } from '../../bin/texts/englishCatalog.ts'
import { compileTranslations, readTranslations } from '../../bin/texts/translations.ts'

/** How the screen looks in English, to compare other languages with. */
export type EnglishView = { crowded: ReadonlySet<string>; texts: ReadonlySet<string> }

export const englishView = async (page: Page): Promise<EnglishView> => ({
  crowded: new Set((await page.evaluate(textsWithoutRoom)).map(placeOf)),
  texts: new Set(await page.evaluate(visibleTexts)),
})

const placeOf = ({ problem, place }: CrowdedText) => `${problem} ${place}`

/**
 * Switches a window to another language, while it shows a screen of the tour in English. Returns the
 * problems: texts that are still English, and texts that don't fit although they did in English.
 */
export async function showLanguage(page: Page, language: string, before: EnglishView) {
  const translations = readTranslations(language)
  await page.evaluate(activate, { language, messages: compileTranslations(translations, englishCatalog()) })
  const crowded = (await page.evaluate(textsWithoutRoom)).filter(
    // Ignore texts that are the same in English, such as the names of projects: their length doesn't change.
    (text) => !before.crowded.has(placeOf(text)) && !before.texts.has(text.text),
  )
  const english = untranslatedTexts(translations)
  const shown = new Set(await page.evaluate(visibleTexts))
  return [
    ...[...shown].filter((text) => english.has(text)).map((text) => `${language}, in English: ${text}`),
    ...crowded.map(({ text, problem, place }) => `${language}, ${problem}: “${text}” in ${place}`),
  ]
}

/**
 * Returns the English texts that must not appear in this language. Those with placeholders look
 * different on the page, and are never found.
 */
function untranslatedTexts(translations: Catalog): Set<string> {
  const sources = readCatalog('source.json') as unknown as Record<string, { english: string }>
  // Allow English texts that are also translations, because some words are the same in both languages.
  const own = new Set(Object.values(translations))
  return new Set(Object.values(sources).flatMap(({ english }) => (own.has(english) ? [] : english)))
}

type I18n = {
  locale: string
  messages: Record<string, unknown>
  loadAndActivate: (catalog: { locale: string; messages: Record<string, unknown> }) => void
}

/**
 * Runs in the page. Switches the language of the i18n instance from which the page gets all texts. Finds this
 * instance in the page's own modules.
 */
async function activate({ language, messages }: { language: string; messages: Record<string, unknown> }) {
  // Some packages export a proxy that has a function for every name, so also check that `locale` is a text.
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

type CrowdedText = { text: string; problem: string; place: string }

function textsWithoutRoom(): CrowdedText[] {
  const found: CrowdedText[] = []
  const ruler = document.createElement('canvas').getContext('2d')!
  for (const element of document.body.querySelectorAll<HTMLElement>('*')) {
    if (!element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) continue
    const style = getComputedStyle(element)
    const tell = (problem: string, text: string) => {
      const parts: string[] = []
      for (let up: HTMLElement | null = element; up && parts.length < 4; up = up.parentElement) {
        parts.unshift(`${up.tagName.toLowerCase()}:${[...(up.parentElement?.children ?? [])].indexOf(up)}`)
      }
      found.push({ text: text.trim().slice(0, 80), problem, place: parts.join(' ') })
    }
    if (element instanceof HTMLInputElement && element.placeholder && !element.value) {
      ruler.font = style.font
      const room = element.clientWidth - parseFloat(style.paddingLeft) - parseFloat(style.paddingRight)
      if (ruler.measureText(element.placeholder).width > room + 1) tell('cut', element.placeholder)
    }
    const ownTexts = [...element.childNodes].filter(
      (node) => node.nodeType === Node.TEXT_NODE && node.textContent?.trim(),
    )
    // Skip texts that are only for screen readers. These are a pixel wide.
    if (ownTexts.length === 0 || (style.display !== 'inline' && element.clientWidth < 2)) continue
    const text = element.innerText ?? element.textContent
    const lines = ownTexts.flatMap((node) => {
      const range = document.createRange()
      range.selectNodeContents(node)
      return [...range.getClientRects()]
    })
    const isButton = element.closest('button, [role=button], [role=tab]')
    if (isButton && new Set(lines.map(({ top }) => Math.round(top))).size > 1) tell('on several lines', text)
    if (style.display !== 'inline' && element.scrollWidth > element.clientWidth + 1) {
      if (style.textOverflow === 'ellipsis') tell('shortened', text)
      else if (!/auto|scroll/.test(style.overflowX)) tell('cut', text)
      continue
    }
    const end = Math.max(...lines.map(({ right }) => right))
    for (let up = element.parentElement; up; up = up.parentElement) {
      const { overflowX, textOverflow } = getComputedStyle(up)
      if (/auto|scroll/.test(overflowX)) break
      if (overflowX === 'visible' || up.getBoundingClientRect().right > end - 2) continue
      tell(textOverflow === 'ellipsis' ? 'shortened' : 'cut', text)
      break
    }
  }
  return found
}
