import type { ExhaustiveDataCollection } from '@sentry/browser'
import { readBridge } from '../../runtime/bridge.ts'
import { classifyErrorCause } from './classifyErrorCause.ts'
import { componentNamesFromStack } from './componentNamesFromStack.ts'
import { isCrashReportingAllowed } from './consent.ts'
import { filterCrashEvent } from './filterCrashEvent.ts'
import type * as ReportingClient from './reportingClient.ts'

/** Where an error happened. Each field becomes a tag of the report. */
export interface CrashFeatureContext {
  provider?: string
  presentation?: string
  runtimeKind?: string
  featureArea?: string
}

const UNWANTED_INTEGRATIONS = ['Breadcrumbs', 'CaptureConsole', 'Console', 'HttpContext', 'ReportingObserver']

/**
 * The crash reporting client. It is loaded only if the desktop shell has an address for the reports, which is
 * rare.
 */
let reporting: Promise<typeof ReportingClient> | undefined

/**
 * Starts crash reporting if the desktop shell has an address for the reports. Consent is checked for every
 * single report.
 */
export function initCrashReporting(): boolean {
  const bridge = readBridge()
  if (bridge?.sentryEnabled !== true) return false
  const { appVersion, channel, platform, isDev, crashReportsUrl } = bridge
  const { shellVersion } = bridge as { shellVersion?: string }
  reporting = import('./reportingClient.ts').then((client) => {
    client.init({
      ...(crashReportsUrl && { dsn: crashReportsUrl }),
      sendClientReports: false,
      tracesSampleRate: 0,
      maxBreadcrumbs: 0,
      beforeBreadcrumb: () => null,
      beforeSendLog: () => null,
      beforeSendMetric: () => null,
      normalizeDepth: 4,
      dataCollection: {
        userInfo: false,
        cookies: false,
        httpHeaders: false,
        httpBodies: [],
        urlQueryParams: false,
        graphQL: { document: false, variables: false },
        genAI: { inputs: false, outputs: false },
        mcp: { inputs: false, outputs: false },
        databaseQueryData: false,
        queues: false,
        stackFrameVariables: false,
        frameContextLines: 0,
      } satisfies ExhaustiveDataCollection,
      initialScope: {
        tags: {
          'quorvane.app_version': appVersion,
          'quorvane.channel': channel,
          'quorvane.shell_version': shellVersion,
          'quorvane.platform': platform,
          'quorvane.process': 'renderer',
        },
        contexts: { quorvane: { appVersion, channel, isDev, process: 'renderer' } },
      },
      integrations: (defaults) => defaults.filter(({ name }) => !UNWANTED_INTEGRATIONS.includes(name)),
      beforeSend: (event) => (isCrashReportingAllowed() ? filterCrashEvent(event) : null),
    })
    return client
  })
  // If the client can't be loaded, the window works without crash reports.
  reporting.catch(() => (reporting = undefined))
  return true
}

/** Reports an unexpected error. Nothing is sent without the user's consent. */
export function captureRendererException(
  error: unknown,
  context: CrashFeatureContext = {},
  componentStack?: string,
): void {
  whenReporting((client) => {
    client.withScope((scope) => {
      scope.setTags({ ...featureTags(context), ...classifyErrorCause(error) })
      const components = componentStack ? componentNamesFromStack(componentStack) : []
      if (components.length > 0) scope.setContext('quorvane', { components })
      client.captureException(error)
    })
  })
}

/** Sets what the window shows now. Every later report includes it. */
export function setCrashFeatureContext(context: CrashFeatureContext | null | undefined): void {
  whenReporting((client) => client.getCurrentScope().setTags(featureTags(context ?? {})))
}

function whenReporting(use: (client: typeof ReportingClient) => void) {
  reporting?.then(use).catch(() => undefined) // A failed report must not cause another error.
}

const featureTags = ({ provider, presentation, runtimeKind, featureArea }: CrashFeatureContext) => ({
  'quorvane.provider': provider,
  'quorvane.presentation': presentation,
  'quorvane.runtime_kind': runtimeKind,
  'quorvane.feature_area': featureArea,
})
