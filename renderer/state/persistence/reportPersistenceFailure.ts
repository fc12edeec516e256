import { captureRendererException } from '../../frame/telemetry/crashReporting.ts'

/** The user goes on working from memory, so failures to store are told to crash reporting only. */
export function reportPersistenceFailure(error: unknown): void {
  captureRendererException(error, { featureArea: 'app-state-persistence' })
}
