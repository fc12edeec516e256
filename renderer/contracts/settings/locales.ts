/** The languages of the interface. */
export const SUPPORTED_LOCALES = [
  'en',
  'es',
  'ru',
  'uk',
  'zh-CN',
  'ja',
  'pt-BR',
  'de',
  'fr',
  'ko',
  'pl',
  'vi',
  'tr',
] as const
export type AppLocale = (typeof SUPPORTED_LOCALES)[number]

export const LOCALE_CHOICES = ['system', ...SUPPORTED_LOCALES] as const

/** Languages for what agents write about code: commit messages, pull requests. */
export const GIT_TEXT_LANGUAGES = ['match-app', ...SUPPORTED_LOCALES] as const

const byLowerCase = new Map(SUPPORTED_LOCALES.map((locale) => [locale.toLowerCase(), locale]))

/** Systems write language codes in any case. */
export function findLocale(code: string): AppLocale | undefined {
  return byLowerCase.get(code.toLowerCase())
}
