import { HISTORY_PROBE_LIMITS } from '../../contracts/wire/readLimits.ts'
import { hostAdapterFor } from '../../remote/adapters/hostAdapterFor.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getLaunchedThread, getThread } from '../../state/selectors/records.ts'
import { pendingGuiLaunches } from '../../state/threads/pendingLaunches.ts'
import type { ProjectSubmission } from '../actions/launch/submission.ts'
import { hostTakesFirstMessages } from '../actions/outcomes/startThreadOnHost.ts'
import type { HostConnectionAdapter } from '../hostConnectionAdapter.ts'
import { type ClientSubmission, submissionMessageId, submissionTarget } from './submissionRecord.ts'

/** The request of a window that was closed may still reach the host within this time. */
const LATE_REQUEST_MS = 1500

/**
 * Asks the host whether it received a message whose response was lost. Undefined as long as that is unknown.
 */
export async function findOutWhetherArrived(record: ClientSubmission): Promise<boolean | undefined> {
  const host = hostOf(record)
  // A message to a side chat has another id on the host than here, so the host can't find it.
  if (!host || record.content.intent === 'side-chat') return undefined
  try {
    const hasIt = await hasMessage(host, record)
    if (hasIt !== false) return hasIt
    await new Promise((resolve) => setTimeout(resolve, LATE_REQUEST_MS))
    return host.isCurrent() ? await hasMessage(host, record) : undefined
  } catch {
    return undefined
  }
}

function isOnItsWay(submissionId: string): boolean {
  const thread = getLaunchedThread(submissionId)
  return Boolean(thread && pendingGuiLaunches(useAppStore.getState().pendingByThreadId, thread.id).length)
}

/**
 * Returns the host that the message was sent to. If the message creates a thread, that thread may not be in
 * any list yet. So identify it by the message's id, which becomes the thread's id.
 */
function hostOf(record: ClientSubmission): HostConnectionAdapter | undefined {
  const { id, content } = record
  const target = submissionTarget(record)
  if (!target) return undefined
  if (content.intent !== 'launch') return hostAdapterFor(getThread(target.ownerId))
  const { remoteServerId } = target
  return hostAdapterFor({ id, ...(remoteServerId && { remoteServerId, remoteId: id }) })
}

async function hasMessage(
  host: HostConnectionAdapter,
  { id, content: { intent, configuration } }: ClientSubmission,
): Promise<boolean | undefined> {
  const isLaunch = intent === 'launch'
  // A thread in a terminal has no history. If such a thread exists, its first message counts as received.
  const isInTerminal =
    isLaunch && (configuration as Partial<ProjectSubmission> | undefined)?.presentationMode === 'terminal'
  const read = host.withClient(async (client) => {
    const { prompts } = await client.threadPromptIndex(host.hostId)
    if (isLaunch) return isInTerminal || prompts.length > 0
    const itemId = submissionMessageId(id)
    if (prompts.some((prompt) => prompt.itemId === itemId)) return true
    const { page } = await client.boundedThreadHistory(host.hostId, {
      completedTurnsLimit: 1,
      compactDetails: true,
      omitScrollback: true,
      ...HISTORY_PROBE_LIMITS,
    })
    const waiting = [page.pendingSteer, ...(page.followUpQueue?.items ?? [])]
    return waiting.some((followUp) => followUp?.userMessageItemId === itemId)
  })
  const isThere = await read.catch((error: unknown) => {
    if (error instanceof RemoteRequestError && error.status === 404) return false
    throw error
  })
  if (!host.isCurrent()) return undefined
  // Older hosts store queued messages under other ids, so these can't be found. They also create a terminal's
  // thread before they start it, so such a thread doesn't prove that its first message has arrived. In both
  // cases, return undefined, which means "unknown".
  const isOpenOnOlder = isLaunch ? isThere && isInTerminal : !isThere && intent !== 'send'
  if (isOpenOnOlder && !(await hostTakesFirstMessages(host))) return undefined
  // This window is still trying to create the thread, so the message may still reach the host.
  if (!isThere && isLaunch && isOnItsWay(id)) return undefined
  return isThere
}
