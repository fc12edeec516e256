/*
 * Sends history errors to crash reporting, tagged with one feature area.
 */
import { captureRendererException } from '../../frame/telemetry/crashReporting.ts'

export function reportHistoryFailure(error: unknown): void {
  captureRendererException(error, { featureArea: 'runtime-persistence' })
}
