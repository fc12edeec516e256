/*
 * Asks the fork's own host for the source thread, adds the returned row to this window and
 * navigates to that row's id.
 */
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { t } from '../../frame/text/t.ts'
import { hostAdapterFor } from '../../remote/adapters/hostAdapterFor.ts'
import { beginThreadNavigation, navigateToThread } from './navigation/navigateToThread.ts'

/** Opens the thread that this one was forked from, even if this window doesn't list it. */
export async function openForkSource(thread: Thread): Promise<void> {
  if (!thread.forkedFrom) return
  const adapter = hostAdapterFor(thread)
  // The request needs the id that the host itself uses, so without one there is nothing to ask
  // for.
  const sourceId = adapter?.hostThreadId(thread.forkedFrom.threadId)
  if (!adapter || !sourceId) throw new Error(t("The thread's host isn't available."))
  // Taken before the request, so that a late answer doesn't override a navigation started
  // meanwhile.
  const isLatest = beginThreadNavigation()
  const options = { compactDetails: true, omitScrollback: true, noticesCapable: true }
  const { page } = await adapter.withClient((client) => client.boundedThreadHistory(sourceId, options))
  if (page.thread && isLatest() && adapter.isCurrent())
    navigateToThread(adapter.adoptThreadRow(page.thread).id, { reopenRuntime: false })
}
