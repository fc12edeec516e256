import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { readSettingsCopy } from '../../contracts/settings/settingsCopy.ts'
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
  const settings = readSettingsCopy()
  return isRecord(settings) && typeof settings.locale === 'string' ? settings.locale : 'system'
}
