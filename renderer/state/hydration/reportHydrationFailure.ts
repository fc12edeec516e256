import { captureRendererException } from '../../frame/telemetry/crashReporting.ts'

/** The window starts with what it has; the user need not know what it lacks. */
export function reportHydrationFailure(error: unknown): void {
  captureRendererException(error, { featureArea: 'hydration' })
}
