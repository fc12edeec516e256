import { type AppLocale, findLocale, SUPPORTED_LOCALES } from '../../contracts/settings/locales.ts'
import { t } from './t.ts'

const LANGUAGE_NAMES: Record<AppLocale, { own: string; english: string }> = {
  en: { own: 'English', english: 'English' },
  es: { own: 'Español', english: 'Spanish' },
  ru: { own: 'Русский', english: 'Russian' },
  uk: { own: 'Українська', english: 'Ukrainian' },
  'zh-CN': { own: '简体中文', english: 'Simplified Chinese' },
  ja: { own: '日本語', english: 'Japanese' },
  'pt-BR': { own: 'Português (Brasil)', english: 'Brazilian Portuguese' },
  de: { own: 'Deutsch', english: 'German' },
  fr: { own: 'Français', english: 'French' },
  ko: { own: '한국어', english: 'Korean' },
  pl: { own: 'Polski', english: 'Polish' },
  vi: { own: 'Tiếng Việt', english: 'Vietnamese' },
  tr: { own: 'Türkçe', english: 'Turkish' },
}

export interface LanguageOption {
  readonly id: string
  /** May be a getter, because the first option of each list is in the active language. */
  readonly label: string
}

const ownNames: LanguageOption[] = SUPPORTED_LOCALES.map((id) => ({ id, label: LANGUAGE_NAMES[id].own }))

/** The choices of the `locale` setting. */
export const LOCALE_OPTIONS: readonly LanguageOption[] = [
  {
    id: 'system',
    get label() {
      return t('System')
    },
  },
  ...ownNames,
]

/** The choices of the `gitTextLanguage` setting. */
export const GENERATED_TEXT_LANGUAGE_OPTIONS: readonly LanguageOption[] = [
  {
    id: 'match-app',
    get label() {
      return t('Same as the app')
    },
  },
  ...ownNames,
]

export const isAppLocale = (value: string): value is AppLocale =>
  (SUPPORTED_LOCALES as readonly string[]).includes(value)

/** The system's preferred languages, most preferred first. */
export function readSystemLanguages(): string[] {
  if (typeof navigator === 'undefined') return []
  if (navigator.languages?.length) return [...navigator.languages]
  return navigator.language ? [navigator.language] : []
}

/** Resolves the `locale` setting to one of our locales. */
export function resolveAppLocale(setting: string, systemLanguages: readonly string[]): AppLocale {
  if (isAppLocale(setting)) return setting
  for (const tag of systemLanguages) {
    const locale = matchLanguageTag(tag)
    if (locale) return locale
  }
  return 'en'
}

const baseOf = (tag: string) => tag.split('-', 1)[0]

function matchLanguageTag(systemTag: string): AppLocale | undefined {
  const tag = systemTag.trim().replaceAll('_', '-').toLowerCase()
  const base = baseOf(tag)
  if (!base) return undefined
  const sameLanguage = SUPPORTED_LOCALES.filter((locale) => baseOf(locale.toLowerCase()) === base)
  return findLocale(tag) ?? findLocale(base) ?? (sameLanguage.length === 1 ? sameLanguage[0] : undefined)
}

/**
 * Returns the English name of the language for generated commit messages, titles and summaries. Undefined for
 * English.
 */
export function generatedTextLanguageName(
  choice: string,
  localeSetting: string,
  systemLanguages: readonly string[],
): string | undefined {
  const code = choice === 'match-app' ? resolveAppLocale(localeSetting, systemLanguages) : choice
  return code !== 'en' && isAppLocale(code) ? LANGUAGE_NAMES[code].english : undefined
}
