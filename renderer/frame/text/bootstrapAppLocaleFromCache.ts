import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { readSettingsCopy } from '../../contracts/settings/settingsCopy.ts'
import { dynamicActivate } from './i18n.ts'
import { readSystemLanguages, resolveAppLocale } from './locales.ts'

const LONGEST_WAIT_MS = 1500

/**
 * Activates the language of the last session before the first render. Doesn't wait long for the translations:
 * if they are late, the texts are in English until they arrive.
 */
export async function bootstrapAppLocaleFromCache(): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeout = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, LONGEST_WAIT_MS)
  })
  const activated = dynamicActivate(resolveAppLocale(readCachedSetting(), readSystemLanguages()))
  // Ignore a failure here: `AppProvider` activates the language again, and reports a failure. Until then, the
  // texts are in English.
  await Promise.race([activated.catch(() => undefined), timeout])
  clearTimeout(timer)
}

function readCachedSetting(): string {
  const settings = readSettingsCopy()
  return isRecord(settings) && typeof settings.locale === 'string' ? settings.locale : 'system'
}
