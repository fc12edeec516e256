import { captureRendererException } from '../../frame/telemetry/crashReporting.ts'

/** Reports to crash reporting only, not to the user, who can go on working from memory. */
export function reportPersistenceFailure(error: unknown): void {
  captureRendererException(error, { featureArea: 'app-state-persistence' })
}
