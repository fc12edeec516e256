import type { SessionConfigOption, Thread } from '../../contracts/records/threads/thread.ts'
import type { ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'
import { threadConfigsEqual } from '../../contracts/records/threads/threadConfigEquality.ts'
import { withFields } from '../app/recordKeys.ts'
import { applyPendingThreadConfig, type PendingThreadConfig } from './pendingConfig.ts'
import { storedThreadConfig } from './storedThreadConfig.ts'

/** What a host reports about a thread's configuration, in an event or a snapshot. */
type Report = {
  config?: ThreadConfig | undefined
  sessionConfigOptions?: SessionConfigOption[] | null | undefined
}

/**
 * Returns the configuration to store after a host's report. For threads with a graphical view, applies the
 * user's pending changes to the reported configuration. For terminal threads, the host keeps repeating the
 * configuration of the start, so a report only counts if it differs from the previous one.
 */
export function configAfterReport(
  thread: Thread,
  report: Report,
  hasNewConfig: boolean,
  pending: PendingThreadConfig | undefined,
): ThreadConfig {
  const takesReport = report.config !== undefined && (thread.presentationMode === 'gui' || hasNewConfig)
  const base = takesReport && report.config ? report.config : thread.config
  const { sessionConfigOptions } = report
  const next =
    thread.presentationMode === 'gui'
      ? applyPendingThreadConfig(
          withFields(thread, {
            config: base,
            ...(sessionConfigOptions !== undefined && { sessionConfigOptions }),
          }),
          pending,
        ).config
      : storedThreadConfig(thread, base)
  return threadConfigsEqual(next, thread.config) ? thread.config : next
}
