/*
 * Forks a thread on the host that stores it, then brings the copy into this window. The host must
 * be connected and declare the threadForks capability, or an error is thrown before any command is
 * sent. The copy's history is read over the same client, and its thread row is adopted before
 * navigation and composer focus use the resulting id.
 */
import { declaresCapability } from '../../contracts/records/hosts/hostEnvironment.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { t } from '../../frame/text/t.ts'
import { hostAdapterFor } from '../../remote/adapters/hostAdapterFor.ts'
import { useAppStore } from '../../state/app/store.ts'
import { navigateToThread } from './navigation/navigateToThread.ts'

export type ForkRequest = {
  source: Thread
  title: string
  throughItemId: string | undefined
  /**
   * Names the new thread, not the source. The history is requested under this id after the fork
   * command.
   */
  threadId: string
  commandId: string
}

/** Has the host copy a conversation, and opens the copy. Idempotent for the same request. */
export async function forkThread({ source, commandId, ...fork }: ForkRequest): Promise<void> {
  const adapter = hostAdapterFor(source)
  const sourceThreadId = adapter?.hostThreadId(source.id)
  if (!adapter || !sourceThreadId)
    throw new Error(t("The thread's host isn't connected, so it can't be forked."))
  const { page } = await adapter.withClient(async (client) => {
    if (!declaresCapability(await client.environment(), 'threadForks'))
      throw new Error(t("The thread's host can't fork threads. Update it first."))
    await client.sendThreadCommand({ kind: 'fork', sourceThreadId, ...fork }, { commandId })
    const options = { compactDetails: true, omitScrollback: true, noticesCapable: true }
    return client.boundedThreadHistory(fork.threadId, options)
  })
  if (!page.thread) throw new Error(t("The thread's host isn't available."))
  // Navigation needs the id that adoption returns, which may differ from the requested threadId.
  const { id } = adapter.adoptThreadRow(page.thread)
  navigateToThread(id, { reopenRuntime: false })
  useAppStore.getState().requestComposerFocus(id)
}
