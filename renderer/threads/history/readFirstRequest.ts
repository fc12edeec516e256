/*
 * Finds the prompt in the host's prompt index, then fetches only that item by its id.
 */
import type { HostRuntimeItem } from '../../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { ports } from '../ports.ts'

/** The first user message with text, read without paging through the whole history. */
export async function readFirstRequest(thread: Thread): Promise<HostRuntimeItem | undefined> {
  const host = ports.owningHostAdapter(thread)
  if (!host) throw new Error('History connection unavailable')
  const item = await host.withClient(async (client) => {
    const { prompts } = await client.threadPromptIndex(host.hostId)
    // Skips prompts that are only whitespace. If none is left, no item is requested and the result
    // is undefined.
    const first = prompts.find(({ text }) => text.trim())
    return first && client.threadHistoryItem(host.hostId, first.itemId)
  })
  if (!host.isCurrent()) throw new Error('History connection changed during the read')
  return item
}
