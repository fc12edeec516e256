import { readBridge } from '../../runtime/bridge.ts'

export type AnalyticsConfig = { apiKey: string; host: string; enabled: boolean }

/**
 * The address and key of the analytics service, from the desktop shell or the build. Analytics is off unless
 * both are given.
 */
export function resolveProductAnalyticsConfig(): AnalyticsConfig {
  const env = import.meta.env as Record<string, string | undefined>
  const { posthogKey, posthogHost, posthogEnabled, posthogEnableDev, isDev } = readBridge() ?? {}
  const apiKey = posthogKey?.trim() || env.VITE_ANALYTICS_KEY?.trim() || ''
  const host = (posthogHost?.trim() || env.VITE_ANALYTICS_URL?.trim() || '').replace(/\/+$/, '')
  const isOn = posthogEnabled !== false && isFlagOn(env.VITE_ANALYTICS, true)
  const countsHere = !isDev || posthogEnableDev === true || isFlagOn(env.VITE_ANALYTICS_DEV, false)
  return { apiKey, host, enabled: apiKey !== '' && host !== '' && isOn && countsHere }
}

function isFlagOn(flag: string | undefined, unset: boolean): boolean {
  const text = flag?.trim()
  return text ? text !== '0' && text !== 'false' : unset
}
