import { captureRendererException } from '../../frame/telemetry/crashReporting.ts'

/** Reports to crash reporting only. The window starts with the data it has, and the user isn't notified. */
export function reportHydrationFailure(error: unknown): void {
  captureRendererException(error, { featureArea: 'hydration' })
}
