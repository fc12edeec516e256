import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { resolveProductAnalyticsConfig } from './analyticsConfig.ts'

/**
 * Whether telemetry is off regardless of the user's choice. The environment variable `DO_NOT_TRACK` turns it
 * off, and most builds have no service to send it to.
 */
export function isTelemetryHardDisabled(): boolean {
  try {
    const bridge = readBridge()
    const { apiKey, host } = resolveProductAnalyticsConfig()
    const hasReceiver = (apiKey !== '' && host !== '') || bridge?.sentryEnabled === true
    return bridge?.telemetryHardDisabled === true || !hasReceiver
  } catch {
    return false // Without a host, nothing is sent anyway, because there is no consent yet.
  }
}

/**
 * Whether the settings show the option for crash reports. Hidden if this installation can only send usage
 * data. If it can't send anything, the option is shown, but disabled.
 */
export const offersCrashReports = (): boolean =>
  isTelemetryHardDisabled() || readBridge()?.sentryEnabled === true

export const isProductAnalyticsAllowed = (): boolean => isAllowed('productAnalytics')

export const isCrashReportingAllowed = (): boolean => isAllowed('crashReports')

/** False until the host's settings have arrived, because the user's consent isn't known before. */
function isAllowed(choice: 'productAnalytics' | 'crashReports'): boolean {
  if (isTelemetryHardDisabled()) return false
  const { sharedSettingsHydrated, privacy } = useSharedSettingsStore.getState()
  return sharedSettingsHydrated && privacy[choice]
}
