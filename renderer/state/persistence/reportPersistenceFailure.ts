import { ports } from '../../runtime/ports.ts'

/** The user goes on working from memory, so failures to store are told to crash reporting only. */
export function reportPersistenceFailure(error: unknown): void {
  ports.captureException(error, { featureArea: 'app-state-persistence' })
}
