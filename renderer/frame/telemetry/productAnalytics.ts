import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { readStoredText, writeStoredText } from '../../contracts/settings/storedValues.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { resolveProductAnalyticsConfig } from './analyticsConfig.ts'
import { isProductAnalyticsAllowed } from './consent.ts'
import { createProductAnalyticsClient } from './createProductAnalyticsClient.ts'

const INSTALL_ID_KEY = 'quorvane-posthog-anonymous-id'

const client = createProductAnalyticsClient({
  resolveConfig: resolveProductAnalyticsConfig,
  resolveInstallId: resolveAnalyticsInstallId,
  buildBaseProperties: buildAnalyticsBaseProperties,
  createEventId: () => crypto.randomUUID(),
  createSessionId: () => crypto.randomUUID(),
  now: () => new Date().toISOString(),
  fetch: (...request) => fetch(...request),
  isConsentGranted: isProductAnalyticsAllowed,
})

// Drop this window's unsent events when the user withdraws consent. Otherwise, they would be sent if the user
// consents again.
useSharedSettingsStore.subscribe(() => {
  if (!isProductAnalyticsAllowed()) client.clearBuffer()
})

/** Counts an event. Never throws, and does nothing without consent. */
export const captureAnalyticsEvent = client.capture
/** Reads the configuration again. Returns whether anything may be sent. Call it before tracking starts. */
export const configureProductAnalytics = client.configure
export const flushProductAnalytics = client.flush
export const clearProductAnalyticsBuffer = client.clearBuffer

function resolveAnalyticsInstallId(): string {
  const known = readStoredText(INSTALL_ID_KEY)
  if (known) return known
  const id = crypto.randomUUID()
  writeStoredText(INSTALL_ID_KEY, id)
  return id
}

function buildAnalyticsBaseProperties(sessionId: string) {
  const { appVersion, arch, channel, isDev, platform, shellVersion, ...bridge } = { ...readBridge() }
  const { engineVersion, nodeVersion } = bridge as { engineVersion?: string; nodeVersion?: string }
  return {
    // Keep the service from locating the sender, and from storing a profile of the person.
    $geoip_disable: true,
    $ip: null,
    $process_person_profile: false,
    app_version: appVersion,
    arch,
    channel,
    engine_version: engineVersion,
    shell_version: shellVersion,
    is_dev: isDev,
    node_version: nodeVersion,
    platform,
    $session_id: sessionId,
  }
}
