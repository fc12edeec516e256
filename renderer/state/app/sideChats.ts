/*
 * Threads shown as side chats: hidden from the lists, and visible to the user although no pane shows them. The host
 * tells which ones are open in its windows; a side chat that this window mounts holds its own id besides.
 */

let reported: ReadonlySet<string> = new Set()
const retained = new Map<string, number>()

export function replaceSideChatThreadIds(threadIds: Iterable<string>): void {
  reported = new Set(threadIds)
}

export function currentSideChatThreadIds(): ReadonlySet<string> {
  return new Set([...reported, ...retained.keys()])
}

export function isSideChatThread(threadId: string): boolean {
  return reported.has(threadId) || retained.has(threadId)
}

/** The answer releases the thread, once; others may hold it too. */
export function retainSideChatThread(threadId: string): () => void {
  retained.set(threadId, (retained.get(threadId) ?? 0) + 1)
  let isHeld = true
  return () => {
    if (!isHeld) return
    isHeld = false
    const holders = (retained.get(threadId) ?? 1) - 1
    if (holders > 0) retained.set(threadId, holders)
    else retained.delete(threadId)
  }
}
