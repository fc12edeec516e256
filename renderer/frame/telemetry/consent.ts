import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { resolveProductAnalyticsConfig } from './analyticsConfig.ts'

/** Whatever its user has chosen: the host can forbid all telemetry, and most builds have nowhere to send it. */
export function isTelemetryHardDisabled(): boolean {
  try {
    const bridge = readBridge()
    const { apiKey, host } = resolveProductAnalyticsConfig()
    const hasReceiver = (apiKey !== '' && host !== '') || bridge?.sentryEnabled === true
    return bridge?.telemetryHardDisabled === true || !hasReceiver
  } catch {
    return false // No host to ask yet: nothing leaves without consent anyway.
  }
}

/**
 * Whether there is a choice about crash reports. An installation that only counts usage has nowhere to send them; one that
 * has telemetry switched off shows all that is off.
 */
export const offersCrashReports = (): boolean =>
  isTelemetryHardDisabled() || readBridge()?.sentryEnabled === true

export const isProductAnalyticsAllowed = (): boolean => isAllowed('productAnalytics')

export const isCrashReportingAllowed = (): boolean => isAllowed('crashReports')

/** Consent is known only once the host's settings have arrived. */
function isAllowed(choice: 'productAnalytics' | 'crashReports'): boolean {
  if (isTelemetryHardDisabled()) return false
  const { sharedSettingsHydrated, privacy } = useSharedSettingsStore.getState()
  return sharedSettingsHydrated && privacy[choice]
}
