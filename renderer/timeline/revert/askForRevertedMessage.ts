import { hostAdapterFor } from '../../remote/adapters/hostAdapterFor.ts'
import { getThread } from '../../state/selectors/records.ts'
import { useDraftRestoreStore } from './useDraftRestoreStore.ts'

const ASK_AGAIN_MS = 1000
/**
 * How often to ask the host whether it has removed the message. Reverting takes seconds in a big project. But
 * if the host still has the message after this many answers, it has refused to revert it.
 */
const MAX_ANSWERS = 60

/**
 * Puts a reverted message back into the composer if the host's answer was missed, because the connection was
 * lost, or the page was reloaded or discarded by the phone. Asks the host repeatedly whether the message was
 * removed, because the revert may still be running.
 */
export async function askForRevertedMessage(threadId: string, signal: AbortSignal): Promise<void> {
  const { underway, finish, cancel } = useDraftRestoreStore.getState()
  const message = underway[threadId]
  if (!message) return
  for (let answers = 0; answers < MAX_ANSWERS;) {
    const isThere = await hasMessage(threadId, message.itemId).catch(() => undefined)
    if (signal.aborted || useDraftRestoreStore.getState().underway[threadId] !== message) return
    if (isThere === false) return finish(threadId, message.itemId)
    if (isThere) answers += 1
    await new Promise((resolve) => setTimeout(resolve, ASK_AGAIN_MS))
  }
  cancel(threadId)
}

async function hasMessage(threadId: string, itemId: string): Promise<boolean | undefined> {
  const host = hostAdapterFor(getThread(threadId))
  const index = await host?.withClient((client) => client.threadPromptIndex(host.hostId))
  return index?.prompts.some((prompt) => prompt.itemId === itemId)
}
