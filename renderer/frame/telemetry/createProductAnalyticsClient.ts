import type { AnalyticsConfig } from './analyticsConfig.ts'
import {
  ALLOWED_ANALYTICS_EVENTS,
  sanitizeAnalyticsProperties,
  type SentProperties,
} from './sanitizeAnalytics.ts'

export type AnalyticsProperties = Readonly<Record<string, unknown>>

export type AnalyticsDependencies = {
  resolveConfig: () => AnalyticsConfig
  /** Identifies this installation, but no person. */
  resolveInstallId: () => string
  buildBaseProperties: (sessionId: string) => AnalyticsProperties
  createEventId: () => string
  createSessionId: () => string
  /** Returns the current time in ISO 8601 format. */
  now: () => string
  fetch: typeof fetch
  isConsentGranted: () => boolean
}

export type ProductAnalyticsClient = ReturnType<typeof createProductAnalyticsClient>

type BufferedEvent = { event: string; properties: SentProperties; capturedAt: string }

export const ANALYTICS_BATCH_SIZE = 20
export const ANALYTICS_BUFFER_LIMIT = 1000

/** Counts usage events, and sends them in batches. Consent is checked for each event and for each batch. */
export function createProductAnalyticsClient(dependencies: AnalyticsDependencies) {
  const { resolveConfig, resolveInstallId, isConsentGranted } = dependencies
  const sessionId = dependencies.createSessionId()
  let config: AnalyticsConfig | undefined
  let installId: string | undefined
  let baseProperties: AnalyticsProperties | undefined
  let buffer: BufferedEvent[] = []
  /**
   * Incremented when all unsent events are dropped. If a batch was being sent at that time and fails, it is
   * dropped, too.
   */
  let forgotten = 0
  let draining: Promise<void> | undefined

  function forget(): void {
    buffer = []
    forgotten += 1
  }

  /** Reads the configuration again. Returns whether anything may be sent. */
  function configure(): boolean {
    config = resolveConfig()
    if (!config.enabled || !isConsentGranted()) return false
    installId ??= resolveInstallId()
    return installId !== ''
  }

  function activeConfig(): AnalyticsConfig | undefined {
    if (!isConsentGranted()) {
      forget()
      return undefined
    }
    if (!config && !configure()) return undefined
    return config?.enabled && installId ? config : undefined
  }

  function capture(event: string, properties: AnalyticsProperties = {}): void {
    if (!ALLOWED_ANALYTICS_EVENTS.has(event) || !activeConfig()) return
    baseProperties ??= dependencies.buildBaseProperties(sessionId)
    const all = { ...baseProperties, ...properties, $insert_id: dependencies.createEventId() }
    buffer.push({ event, properties: sanitizeAnalyticsProperties(all), capturedAt: dependencies.now() })
    buffer = buffer.slice(-ANALYTICS_BUFFER_LIMIT)
    if (buffer.length >= ANALYTICS_BATCH_SIZE) void flush()
  }

  async function sendBatch(): Promise<boolean> {
    const active = activeConfig()
    if (!active || buffer.length === 0) return false
    const batch = buffer.splice(0, ANALYTICS_BATCH_SIZE)
    const forgottenBefore = forgotten
    if (await post(active, batch)) return true
    // If sending has failed, put the batch back in front of the newer events. There is no automatic retry:
    // all of them are sent together the next time.
    const isStillWanted = isConsentGranted() && forgotten === forgottenBefore
    if (isStillWanted) buffer = [...batch, ...buffer].slice(0, ANALYTICS_BUFFER_LIMIT)
    return false
  }

  async function post({ apiKey, host }: AnalyticsConfig, batch: readonly BufferedEvent[]): Promise<boolean> {
    const events = batch.map(({ event, properties, capturedAt }) => ({
      event,
      distinct_id: installId,
      properties,
      timestamp: capturedAt,
    }))
    try {
      const { ok } = await dependencies.fetch(`${host}/batch/`, {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        keepalive: true,
        body: JSON.stringify({ api_key: apiKey, batch: events }),
      })
      return ok
    } catch {
      return false
    }
  }

  function flush(): Promise<void> {
    draining ??= drain().finally(() => (draining = undefined))
    return draining
  }

  async function drain(): Promise<void> {
    while (await sendBatch()) if (buffer.length === 0) return
  }

  return { capture, configure, flush, clearBuffer: forget }
}
