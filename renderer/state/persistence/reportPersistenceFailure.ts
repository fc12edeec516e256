import { captureRendererException } from '../../frame/telemetry/crashReporting.ts'

/**
 * Reports to crash reporting only. The user isn't notified, because the app keeps working with the data in
 * memory.
 */
export function reportPersistenceFailure(error: unknown): void {
  captureRendererException(error, { featureArea: 'app-state-persistence' })
}
