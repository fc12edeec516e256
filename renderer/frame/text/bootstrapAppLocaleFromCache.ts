import { dynamicActivate } from './i18n.ts'
import { readSystemLanguages, resolveAppLocale } from './locales.ts'

const LONGEST_WAIT_MS = 1500

/**
 * Activates the language chosen last time, before the first render. A slow catalog does not hold the window up:
 * it arrives later and the texts switch then.
 */
export async function bootstrapAppLocaleFromCache(): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeout = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, LONGEST_WAIT_MS)
  })
  const activated = dynamicActivate(resolveAppLocale(readCachedSetting(), readSystemLanguages()))
  // The provider activates the locale again and reports a failure; here English is a good start.
  await Promise.race([activated.catch(() => undefined), timeout])
  clearTimeout(timer)
}

function readCachedSetting(): string {
  try {
    const settings: unknown = JSON.parse(localStorage.getItem('quorvane-shared-settings') ?? 'null')
    const locale = (settings as { locale?: unknown } | null)?.locale
    return typeof locale === 'string' ? locale : 'system'
  } catch {
    return 'system' // No storage or a broken copy: the system's language decides.
  }
}
