import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { hostAdapterForThreadId } from '../../../remote/adapters/hostAdapterFor.ts'
import { acceptsRuntimeHistoryNotices } from '../../../runtime/connections/hostFlags.ts'
import { recordThreadRuntimeGap, recordThreadRuntimeNotice } from '../../../runtime/history/runtimeNotices.ts'
import { isOutcomeUncertainError } from '../../../threads/actions/outcomes/isOutcomeUncertainError.ts'
import { reloadThreadHistory } from '../../../threads/history/hydration.ts'

/**
 * Ids of the commands with which the user acknowledges a gap in a history, keyed by that gap. The host may
 * already have executed a command whose response was lost, so a retry must use the same id.
 */
const commandIds = new Map<string, string>()

/** Tells the host that the user has seen the gap in a thread's history. */
export async function acknowledgeThreadHistoryGap(
  threadId: string,
): Promise<'applied' | 'already' | 'stale' | 'uncertain' | 'failed'> {
  const read = await readGap(threadId)
  if (typeof read === 'string') return 'failed'
  const { host, authority, gap } = read
  if (!gap) return 'already'

  const episodeToken = gap.token
  const commandId = commandIds.get(episodeToken) ?? crypto.randomUUID()
  commandIds.delete(episodeToken)
  try {
    const { outcome, notice, current } = await host.withClient((client) =>
      client.acknowledgeRuntimeHistoryGap(host.hostId, { commandId, episodeToken }),
    )
    if (!host.isCurrent()) return 'failed'
    recordThreadRuntimeGap(threadId, authority, outcome === 'stale' ? (current ?? null) : null)
    if (outcome === 'stale') return outcome
    recordThreadRuntimeNotice(threadId, authority, notice)
    ignoreFailure(reloadThreadHistory(threadId))
    return outcome
  } catch (error) {
    if (!isOutcomeUncertainError(error)) return 'failed'
    commandIds.set(episodeToken, commandId)
    return 'uncertain'
  }
}

/**
 * Asks the host why a thread's history couldn't be read. Reads the history again, unless the host reports a
 * gap, which the user has to acknowledge first.
 */
export async function reviewThreadHistory(threadId: string): Promise<'reviewed' | 'unsupported' | 'failed'> {
  const read = await readGap(threadId)
  if (typeof read === 'string') return read
  if (!read.gap) ignoreFailure(reloadThreadHistory(threadId))
  return 'reviewed'
}

async function readGap(threadId: string) {
  const host = hostAdapterForThreadId(threadId)
  const authority = host?.authority
  if (!host || authority === undefined || !acceptsRuntimeHistoryNotices({ authority })) return 'unsupported'
  const report = await host
    .withClient((client) => client.runtimeHistoryGap(host.hostId))
    .catch(() => undefined)
  if (!report || !host.isCurrent()) return 'failed'
  recordThreadRuntimeNotice(threadId, authority, report.notice ?? undefined)
  recordThreadRuntimeGap(threadId, authority, report.gap)
  return { host, authority, gap: report.gap }
}
