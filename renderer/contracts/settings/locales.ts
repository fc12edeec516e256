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

/** The languages in which agents can write commit messages and pull requests. */
export const GIT_TEXT_LANGUAGES = ['match-app', ...SUPPORTED_LOCALES] as const

const byLowerCase = new Map(SUPPORTED_LOCALES.map((locale) => [locale.toLowerCase(), locale]))

/** Ignores upper and lower case, which differ between systems. */
export function findLocale(code: string): AppLocale | undefined {
  return byLowerCase.get(code.toLowerCase())
}
