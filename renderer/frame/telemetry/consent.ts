import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { readBridge } from '../../runtime/bridge.ts'

/** The host can forbid all telemetry, whatever its user has chosen. */
export function isTelemetryHardDisabled(): boolean {
  try {
    return readBridge()?.telemetryHardDisabled === true
  } catch {
    return false // No host to ask yet: nothing leaves without consent anyway.
  }
}

export const isProductAnalyticsAllowed = (): boolean => isAllowed('productAnalytics')

export const isCrashReportingAllowed = (): boolean => isAllowed('crashReports')

/** Consent is known only once the host's settings have arrived. */
function isAllowed(choice: 'productAnalytics' | 'crashReports'): boolean {
  if (isTelemetryHardDisabled()) return false
  const { sharedSettingsHydrated, privacy } = useSharedSettingsStore.getState()
  return sharedSettingsHydrated && privacy[choice]
}
